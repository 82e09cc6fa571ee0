/** Converts CSV files in any common encoding to a workbook with one sheet. */
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { MAX_CSV_BYTES } from '../../../../../shared/limits.ts';
import { amountCell } from '../../../../../shared/office/amountCell.ts';
import type { CellSnapshot, WorkbookSnapshot } from '../../../../../shared/office/workbookSnapshot.ts';
import { decodeKoreanText } from './koreanEncoding.ts';

const MAX_ROWS = 1_048_576;
const MAX_COLUMNS = 16_384;
const MAX_CELL_CHARS = 32_767;
const MAX_SHEET_NAME = 31;
const BYTE_ORDER_MARKS = [
  ['utf-8', [0xef, 0xbb, 0xbf]],
  ['utf-16le', [0xff, 0xfe]],
  ['utf-16be', [0xfe, 0xff]],
] as const;

/** Other numbers, for example 007, +5 or 1e3, stay texts. */
const NUMBER = /^-?(?:0|[1-9]\d{0,14})(?:\.\d{1,15})?$/;

const QUOTE = 34;
const COMMA = 44;
const LINE_FEED = 10;
const CARRIAGE_RETURN = 13;

export function csvToWorkbook(bytes: Uint8Array, title: string): WorkbookSnapshot {
  if (bytes.length > MAX_CSV_BYTES) throw codedError('office_file_too_large');
  const text = decodeCsv(bytes);
  if (text.includes('\0')) throw codedError('office_unsupported_file', { reason: 'type' });
  const cellData: Record<string, Record<string, CellSnapshot>> = {};
  parseCsv(text).forEach((record, row) => {
    const cells = record.flatMap((field, column) => (field === '' ? [] : [[column, csvCell(field)] as const]));
    if (cells.length > 0) cellData[row] = Object.fromEntries(cells);
  });
  return { sheetOrder: ['sheet1'], sheets: { sheet1: { name: sheetName(title), cellData } }, styles: {} };
}

export function decodeCsv(bytes: Uint8Array): string {
  for (const [encoding, mark] of BYTE_ORDER_MARKS)
    if (mark.every((byte, index) => bytes[index] === byte)) return new TextDecoder(encoding).decode(bytes);
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    // Korean spreadsheet programs use this encoding by default.
    return decodeKoreanText(bytes);
  }
}

/** Parses RFC 4180, but accepts incorrect quotes and line endings. */
export function parseCsv(text: string): string[][] {
  const records: string[][] = [];
  let record: string[] = [];
  let field = '';
  let isQuoted = false;
  /** The start of the part of the field that has not been copied yet. */
  let start = 0;

  const endField = (end: number): void => {
    field += text.slice(start, end);
    if (field.length > MAX_CELL_CHARS || record.length >= MAX_COLUMNS) throw codedError('office_file_too_large');
    record.push(field);
    field = '';
  };
  const endRecord = (end: number): void => {
    endField(end);
    if (records.length >= MAX_ROWS) throw codedError('office_file_too_large');
    records.push(record);
    record = [];
  };

  let at = 0;
  for (; at < text.length; at += 1) {
    const code = text.charCodeAt(at);
    if (isQuoted) {
      if (code !== QUOTE) continue;
      field += text.slice(start, at);
      // Two quotes stand for one, so skip the first.
      if (text.charCodeAt(at + 1) === QUOTE) at += 1;
      else isQuoted = false;
      start = isQuoted ? at : at + 1;
    } else if (code === QUOTE) {
      if (field !== '' || start !== at) continue;
      isQuoted = true;
      start = at + 1;
    } else if (code === COMMA) {
      endField(at);
      start = at + 1;
    } else if (code === LINE_FEED || code === CARRIAGE_RETURN) {
      endRecord(at);
      if (code === CARRIAGE_RETURN && text.charCodeAt(at + 1) === LINE_FEED) at += 1;
      start = at + 1;
    }
  }
  if (field !== '' || start < text.length || record.length > 0 || isQuoted) endRecord(text.length);
  return records;
}

function csvCell(field: string): CellSnapshot {
  return amountCell(field) ?? (NUMBER.test(field.trim()) ? { v: Number(field) } : { v: field, t: 1 });
}

/** Excel reserves the name "History", and repairs files that use it. */
export function sheetName(title: string): string {
  const clean = title
    .replace(/[[\]:*?/\\]/g, '')
    .replace(/^'+|'+$/g, '')
    .trim();
  const name = clean.slice(0, MAX_SHEET_NAME).replace(/[\ud800-\udbff]$/, '') || 'Sheet1';
  return /^history$/i.test(name) ? `${name} 1` : name;
}
