/** Corrects how the editor stores typed texts. It converts them to numbers and dates itself, with the priority 0. */
import { AFTER_CELL_EDIT, SheetInterceptorService } from '@univerjs/preset-sheets-core';
import { CellValueType, type ICellData, type Injector, isDefaultFormat, numfmt } from '@univerjs/presets';
import { asEditorInput, type InputOptions, readInput } from './cellInput.ts';
import type { EditorLanguage } from './workbookEditor.ts';

/** Formatted texts become plain texts with the priority 2. */
const BEFORE_PLAIN_TEXTS = 3;
const BEFORE_EDITOR = 1;
/** The editor runs nothing after -1. */
const AFTER_EDITOR = -0.5;

/** In "-LED(3000K)", the word before the parenthesis is not a function. */
const FUNCTION = String.raw`(?:SUM|AVERAGE|COUNT|MAX|MIN|ROUND|ABS|IF|VLOOKUP)[A-Z]*\(.*\)`;
const OPERAND = String.raw`\(*(?:\$?[A-Z]{1,3}\$?[1-9]\d{0,6}|\d+(?:\.\d+)?%?)\)*`;
/**
 * On the number pad, people begin formulas with a sign: "+A1*1.1" or "-SUM(A1:A3)". Only a cell or a function makes it a
 * formula, so phone numbers such as "+82-10-1234-5678" stay texts.
 */
const SIGNED_FORMULA = new RegExp(
  String.raw`^\s*[-+](?=.*[A-Z])(?:${OPERAND}(?:\s*[-+*/^]\s*${OPERAND})*|${FUNCTION})\s*$`,
  'i',
);

export function readTypedCells(injector: Injector, language: EditorLanguage): void {
  const { writeCellInterceptor } = injector.get(SheetInterceptorService);
  writeCellInterceptor.intercept(AFTER_CELL_EDIT, {
    priority: BEFORE_PLAIN_TEXTS,
    handler(cell, { worksheet, row, col }, next) {
      // The editor adds "%" only if a number is replaced. Otherwise, the user has typed it, for example in "5~10%".
      const isNumber = worksheet.getCellRaw(row, col)?.t === CellValueType.NUMBER;
      const isPercent = isNumber && worksheet.getComposedCellStyle(row, col).n?.pattern.includes('%');
      return next(cell && isPercent ? withoutAddedPercent(cell) : cell);
    },
  });
  writeCellInterceptor.intercept(AFTER_CELL_EDIT, {
    priority: BEFORE_EDITOR,
    handler(cell, { worksheet, row, col }, next) {
      // The type is set already if the cell has text format or the input begins with an apostrophe.
      if (typeof cell?.v !== 'string' || cell.t !== undefined) return next(cell);
      if (SIGNED_FORMULA.test(cell.v)) return next({ ...cell, v: null, f: `=${cell.v.trim()}` });
      const pattern = worksheet.getComposedCellStyle(row, col).n?.pattern;
      return next({ ...cell, ...typedInput(cell.v, { language, pattern, isTyped: true }) });
    },
  });
  writeCellInterceptor.intercept(AFTER_CELL_EDIT, {
    priority: AFTER_EDITOR,
    // If a text with several fonts is replaced by 0, the editor would keep and show the old text.
    handler: (cell, _context, next) => next(cell && { ...cell, p: cell.p ?? null }),
  });
}

/** In cells for prices, the editor would replace the format ₩#,##0 for "1,200", but keep $#,##0 for "1,200원". */
function typedInput(text: string, options: InputOptions): ICellData {
  const { pattern } = options;
  const hasNumberFormat = pattern && !isDefaultFormat(pattern) && !numfmt.isDateFormat(pattern);
  return (hasNumberFormat && readInput(text, options)) || asEditorInput(text, options);
}

/** If a percentage is replaced, the editor adds "%" to everything that begins with a digit, also to "3 EA". */
function withoutAddedPercent(cell: ICellData): ICellData {
  const text = cell.p?.body?.dataStream.replace(/\r\n$/, '') ?? String(cell.v ?? '');
  const isAdded = /^\d.*%$/.test(text) && !/^(?:0|[1-9]\d*)(?:\.\d*)?%$/.test(text);
  return isAdded ? { ...cell, v: text.slice(0, -1), p: null } : cell;
}
