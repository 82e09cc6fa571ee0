/** Reads the part of a workbook that a preview shows: the first rows of its sheets, with their styles. */

import { withSmallDigits } from '../../../../../shared/office/smallDigits.ts';
import type { CellRange } from '../../../../../shared/office/workbookSnapshot.ts';
import {
  attributeOf,
  childOf,
  childrenOf,
  descendantsOf,
  parseXml,
  textOf,
  type XmlElement,
} from '../../../../../shared/office/xmlElements.ts';
import { walkXmlTags } from '../../../../../shared/office/xmlTags.ts';
import { scanZipCentralDirectory, type ZipEntry } from '../../../../../shared/office/zipArchive.ts';
import type { EngineCell, EngineRow, EngineSheet, EngineStyle, OpenedWorkbook, ReadRange } from '../engineProtocol.ts';
import { readPartStart } from './partStart.ts';
import { readStyles } from './styleReader.ts';

/**
 * Opens a workbook by unpacking just the starts of the parts it needs. The workbook part leads
 * through its relationships to the sheets, whose first rows are parsed at once and kept, together
 * with facts such as sizes and merged ranges. Cell values are worked out later, in readRange,
 * which takes them from the kept rows, the styles and the shared texts. Rows and columns count
 * from 0 here, but from 1 or A in the file.
 */
const MAX_PART_BYTES = 16 * 1024 * 1024;
/** This is enough for the first rows of any sheet that was made by hand. */
const MAX_SHEET_BYTES = 4 * 1024 * 1024;
/**
 * This counts row elements, not row numbers, so a sheet with large gaps between its rows still
 * gives up to 200 of them.
 */
const MAX_ROWS = 200;
/** Workbooks from older Macs count days from 1904. */
const DAYS_TO_1904 = 1462;
const DATE_FORMAT = /[ymdhs]/i;
/**
 * Merged cells come after the rows, in text that may be truncated, so they are matched one by one
 * instead of being parsed. The range B2:D5 gives B, 2, D and 5.
 */
const MERGED_CELLS = /<mergeCell ref="([A-Z]+)(\d+):([A-Z]+)(\d+)"/g;

/**
 * The sheetId is the id of a sheet in opened, and both ends of the range are inclusive.
 */
export interface OpenWorkbook {
  opened: Omit<OpenedWorkbook, 'sessionId'>;
  readRange(sheetId: string, range: CellRange): ReadRange;
}

export function openWorkbook(archive: Uint8Array): OpenWorkbook {
  const entries = new Map(scanZipCentralDirectory(archive).map((entry) => [entry.name, entry]));
  const read = (name: string, maxBytes = MAX_PART_BYTES): string | null => {
    const entry: ZipEntry | undefined = entries.get(name);
    return entry ? readPartStart(archive, entry, maxBytes) : null;
  };
  // A missing part is parsed as an empty element, so lookups in it find nothing and the defaults
  // apply.
  const parse = (name: string) => parseXml(withoutPrefixes(read(name) ?? '<missing/>'));

  const workbook = parse('xl/workbook.xml');
  const isFrom1904 = isOn(attributeOf(childOf(workbook, 'workbookPr'), 'date1904'));
  const targets = new Map(
    childrenOf(parse('xl/_rels/workbook.xml.rels'), 'Relationship').map((relationship) => [
      attributeOf(relationship, 'Id'),
      partOf(attributeOf(relationship, 'Target') ?? ''),
    ]),
  );
  const styles = readStyles(parse('xl/styles.xml'), parse('xl/theme/theme1.xml'));
  // Passing a function delays the unpacking until a cell refers to a shared text.
  const texts = sharedTexts(() => read('xl/sharedStrings.xml'));
  const contents = new Map<string, SheetStart>();
  const sheets = childrenOf(childOf(workbook, 'sheets'), 'sheet').map((element): EngineSheet => {
    const part = targets.get(attributeOf(element, 'r:id') ?? attributeOf(element, 'id')) ?? '';
    // A sheet whose part is not found is read as an empty text, so it stays in the list with no
    // rows.
    const start = readSheetStart(withoutPrefixes(read(part, MAX_SHEET_BYTES) ?? ''));
    contents.set(part, start);
    return { id: part, hidden: /hidden/i.test(attributeOf(element, 'state') ?? ''), ...start.facts };
  });

  function readValue(cell: XmlElement, style: EngineStyle | undefined): EngineCell['value'] {
    const type = attributeOf(cell, 't');
    // An inline text stands in the element "is" and not in "v", so it has to be handled before the
    // check for an empty value.
    if (type === 'inlineStr') return textsIn(childOf(cell, 'is'));
    const text = textOf(childOf(cell, 'v'));
    if (text === '') return null;
    if (type === 's') return texts(Number(text));
    if (type === 'b') return text === '1';
    if (type === 'str' || type === 'e' || type === 'd') return text;
    // Quoted texts, bracketed parts and escaped characters are removed first, because their
    // letters would look like those of a date. The format [Red]0.00, for example, contains a "d".
    const format = (style?.numberFormat ?? '').replace(/"[^"]*"|\[[^\]]*\]|\\./g, '');
    // Only the format tells a date from a plain number. In a workbook that counts from 1904, the
    // date 0 becomes 1462, while a price of 5 stays 5.
    return Number(text) + (isFrom1904 && DATE_FORMAT.test(format) && !/general/i.test(format) ? DAYS_TO_1904 : 0);
  }

  return {
    opened: { sheets, styles },
    readRange(sheetId, { startRow, endRow, startColumn, endColumn }) {
      // An unknown sheet gives an empty result, not an error.
      const rows = (contents.get(sheetId)?.rows ?? []).filter(({ row }) => row >= startRow && row <= endRow);
      const cells = rows.flatMap(({ row, element }) =>
        childrenOf(element, 'c').flatMap((cell, index): EngineCell[] => {
          // A cell without a reference takes its place among the cells of the row, so the third
          // one is in column 2.
          const column = columnOf(attributeOf(cell, 'r')) ?? index;
          if (column < startColumn || column > endColumn) return [];
          const styleIndex = Number(attributeOf(cell, 's') ?? 0);
          return [{ row, column, styleIndex, value: readValue(cell, styles[styleIndex]) }];
        }),
      );
      return { cells, rows: rows.map(({ row, height, hidden }) => ({ row, height, hidden })) };
    },
  };
}

/**
 * The parsed rows stay beside the facts, so readRange need not unpack the sheet again.
 */
interface SheetStart {
  facts: Omit<EngineSheet, 'id' | 'hidden'>;
  rows: (EngineRow & { element: XmlElement })[];
}

/** The text may end in the middle of a row, so everything after the last complete row is ignored. */
function readSheetStart(xml: string): SheetStart {
  const [dataStart, dataEnd] = rangeOfRows(xml);
  // The cut removes the end tags, so they are added again to make the head parseable. Without an
  // opening tag for the rows, the whole text is the head.
  const before = dataStart < 0 ? xml : `${xml.slice(0, dataStart)}</sheetData></worksheet>`;
  const head = before ? parseXml(before) : undefined;
  const rows: SheetStart['rows'] = [];
  if (dataStart >= 0 && dataEnd > dataStart) {
    const data = parseXml(`<sheetData>${xml.slice(dataStart, dataEnd)}</sheetData>`);
    for (const element of childrenOf(data, 'row')) {
      // A row without a number follows the one before it: after index 4 comes 4 + 2 - 1 = 5, and
      // the first row gets -1 + 2 - 1 = 0.
      const row = Number(attributeOf(element, 'r') ?? (rows.at(-1)?.row ?? -1) + 2) - 1;
      const hidden = isOn(attributeOf(element, 'hidden'));
      rows.push({ row, height: Number(attributeOf(element, 'ht') ?? 0), hidden, element });
    }
  }
  const format = childOf(head, 'sheetFormatPr');
  // A dimension of A1:F20 gives F20, and so 20 rows and 6 columns. One without a colon counts as
  // zero, and the rows that were read decide.
  const [, last = ''] = (attributeOf(childOf(head, 'dimension'), 'ref') ?? '').split(':');
  // Looks at the last cell of each row, which relies on cells being in ascending order.
  const lastCells = rows.map(({ element }) => columnOf(attributeOf(element.children.at(-1), 'r')) ?? 0);
  return {
    rows,
    facts: {
      // Many programs write no dimension or a wrong one.
      rowCount: Math.max(Number(/\d+$/.exec(last)?.[0] ?? 0), ...rows.map(({ row }) => row + 1)),
      columnCount: Math.max((columnOf(last) ?? -1) + 1, ...lastCells.map((column) => column + 1)),
      columnWidths: childrenOf(childOf(head, 'cols'), 'col').map((column) => ({
        startColumn: Number(attributeOf(column, 'min')) - 1,
        endColumn: Number(attributeOf(column, 'max')) - 1,
        width: Number(attributeOf(column, 'width') ?? 0),
        hidden: isOn(attributeOf(column, 'hidden')),
      })),
      defaultColumnWidth: Number(attributeOf(format, 'defaultColWidth') ?? 0),
      defaultRowHeight: Number(attributeOf(format, 'defaultRowHeight') ?? 0),
      showGridLines: attributeOf(childOf(head, 'sheetViews', 'sheetView'), 'showGridLines') !== '0',
      mergedRanges: [...xml.slice(Math.max(dataEnd, 0)).matchAll(MERGED_CELLS)].map(([, from, top, to, bottom]) => ({
        startRow: Number(top) - 1,
        startColumn: columnOf(from) ?? 0,
        endRow: Number(bottom) - 1,
        endColumn: columnOf(to) ?? 0,
      })),
    },
  };
}

/** Returns the range from the end of the tag "sheetData" to the end of the last complete row that is needed. */
function rangeOfRows(xml: string): [start: number, end: number] {
  let [start, end, count] = [-1, -1, 0];
  try {
    walkXmlTags(xml, 0, xml.length, (tag) => {
      // Both ends start at the same place. If no row is completed, they stay equal, which
      // readSheetStart takes as a sheet without rows.
      if (tag.name === 'sheetData' && tag.kind === 'open') start = end = tag.end;
      if (tag.name === 'sheetData' && tag.kind === 'close') return false;
      // A row counts once it is complete, at its closing tag or, when it is empty, at its single
      // tag. A row that was cut off therefore does not move the end.
      if (tag.name !== 'row' || tag.kind === 'open') return true;
      end = tag.end;
      count += 1;
      return count < MAX_ROWS;
    });
  } catch {
    // The text was truncated inside a tag.
  }
  return [start, end];
}

/** Parses the shared texts one by one, only up to the last one that is needed. */
function sharedTexts(read: () => string | null): (index: number) => string {
  // This state lives on between calls, so no item is parsed twice. A request for index 5 parses
  // items 0 to 5, and a later one for 3 is answered from the list.
  const texts: string[] = [];
  let xml: string | null = null;
  let at = 0;
  return (index) => {
    xml ??= withoutPrefixes(read() ?? '');
    while (texts.length <= index) {
      const start = nextItem(xml, at);
      // The list is over, or the part was cut before the end of this item. The position stays
      // where it is, and the cell gets an empty text.
      if (start < 0 || !xml.includes('</si>', start)) return '';
      const item = parseXml(xml, { from: start });
      at = item.end;
      texts.push(textsIn(item));
    }
    // An index that is not a number skips the loop and ends up with the empty text.
    return texts[index] ?? '';
  };
}

function nextItem(xml: string, from: number): number {
  const start = xml.indexOf('<si', from);
  // The character after "si" must end the name, or a longer name with the same beginning would
  // pass for an item.
  return start < 0 || /[\s>/]/.test(xml[start + 3] ?? '') ? start : nextItem(xml, start + 3);
}

/** Joins the parts of a text with several formats, without the phonetic guides of East Asian texts. */
function textsIn(element: XmlElement | undefined): string {
  const runs = element?.children.filter(({ name }) => name === 't' || name === 'r') ?? [];
  const textOfRun = (run: XmlElement) =>
    withSmallDigits(textOf(descendantsOf(run, 't')[0]), attributeOf(childOf(run, 'rPr', 'vertAlign'), 'val'));
  return runs.map((run) => (run.name === 't' ? textOf(run) : textOfRun(run))).join('');
}

function columnOf(reference: string | undefined): number | null {
  const letters = /^[A-Z]+/.exec(reference ?? '')?.[0];
  // Letters count in base 26 without a zero: A gives 0, Z gives 25, and AA gives 1 * 26 + 1 - 1 =
  // 26. Lowercase or missing letters give null.
  return letters ? [...letters].reduce((index, letter) => index * 26 + letter.charCodeAt(0) - 64, 0) - 1 : null;
}

function partOf(target: string): string {
  // A target with a leading slash starts at the root of the package, any other in the folder xl.
  return target.startsWith('/') ? target.slice(1) : `xl/${target}`;
}

/** Removes XML prefixes, which some programs add to every element. */
function withoutPrefixes(xml: string): string {
  // Looks for a prefixed root element near the start, so other texts are returned unchanged. The
  // root of a theme is not in the list, because readStyles looks up its elements with the prefix
  // "a:". Attributes such as r:id keep their prefix in either case.
  return /<\w+:(?:workbook|worksheet|sst|styleSheet)[\s>]/.test(xml.slice(0, 2_000))
    ? xml.replace(/(<\/?)\w+:(?=\w)/g, '$1')
    : xml;
}

function isOn(value: string | undefined): boolean {
  return value === '1' || value === 'true';
}
