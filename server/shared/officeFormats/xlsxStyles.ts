/** Cell formatting for Excel: lists of fonts, fills and borders, and the formats that combine them. */
import type { CellStyle, ColorValue } from '../../../src/shared/office/workbookSnapshot.ts';
import { isRecord } from '../../../src/shared/records/looseValues.ts';
import { SPREADSHEET } from './xlsxSheet.ts';
import { element } from './xml.ts';

/**
 * Indexes stay valid because entries are only ever added. Call `toXml()` or `written()` after the
 * last `cellXf()`, or the result lacks formats that cells refer to.
 */
export interface StyleBook {
  /** Returns the index of a cell format; 0 without a style. `style` is the id of a workbook style or a style object. */
  cellXf(style: unknown): number;
  toXml(): string;
  /** The lists as XML, for code that adds them to the styles of another workbook. */
  written(): StyleLists;
}

/**
 * The position of an entry is its id. The entries are finished XML elements, except in `formats`,
 * which holds the bare patterns.
 */
export interface StyleLists {
  fonts: string[];
  fills: string[];
  borders: string[];
  /** Custom number formats. The first has the id 164. */
  formats: string[];
  cellXfs: string[];
}

const FONT_NAME = '맑은 고딕';
const FONT_SIZE = 11;
const FIRST_CUSTOM_FORMAT = 164;
/**
 * Excel knows these patterns by fixed ids, so they need no entry in the list of custom formats.
 */
const BUILTIN_FORMATS = new Map([
  ['0', 1],
  ['0.00', 2],
  ['#,##0', 3],
  ['#,##0.00', 4],
  ['0%', 9],
  ['0.00%', 10],
  ['@', 49],
]);
/**
 * Other values have no entry here or in `VERTICAL`. The attribute then stays undefined, and Excel
 * uses its default alignment.
 */
const HORIZONTAL = new Map<unknown, string>([
  [1, 'left'],
  [2, 'center'],
  [3, 'right'],
]);
const VERTICAL = new Map<unknown, string>([
  [1, 'top'],
  [2, 'center'],
]);
/**
 * The order matters: the file format expects the sides in this sequence, and `borderXml` writes
 * them as listed.
 */
const SIDES = { left: 'l', right: 'r', top: 't', bottom: 'b' } as const;
const PLAIN = { numFmtId: 0, fontId: 0, fillId: 0, borderId: 0 };

/**
 * Each list starts with its default entry, so that id 0 means the standard font, no fill, no
 * border and the plain cell format.
 */
export function styleBook(styles: Readonly<Record<string, CellStyle | null>> = {}): StyleBook {
  const fonts = [fontXml({})];
  // Excel reserves the first two fills and ignores what they contain.
  const fills = ['none', 'gray125'].map((patternType) => element('fill', {}, element('patternFill', { patternType })));
  const borders = [borderXml({})];
  const formats: string[] = [];
  const cellXfs = [element('xf', { ...PLAIN, xfId: 0 })];
  const known = new Map<string, number>();

  const numberFormat = (pattern: string | undefined): number => {
    if (typeof pattern !== 'string' || !pattern) return 0;
    // The first custom pattern gets 164 and the second 165; a repeated one gets its earlier id
    // again.
    return BUILTIN_FORMATS.get(pattern) ?? FIRST_CUSTOM_FORMAT + placeIn(formats, pattern);
  };

  return {
    cellXf(given) {
      const own: CellStyle | null = isRecord(given) ? given : null;
      // A style object is identified by its JSON text, and a workbook style by its id. Equal
      // objects thus share one format if their properties have the same order.
      const key = own ? JSON.stringify(own) : typeof given === 'string' || typeof given === 'number' ? `${given}` : '';
      // The check for own properties keeps an id such as "constructor" from finding something that
      // every object inherits. Unknown ids end up with format 0.
      const style = own ?? (Object.hasOwn(styles, key) ? styles[key] : null);
      if (!style) return 0;
      // Known indexes are below the length of the list, so an index equal to the length means that
      // the style is new.
      const index = known.get(key) ?? cellXfs.length;
      if (index === cellXfs.length) {
        // Different styles can share parts: two that differ only in their fill get the same
        // `fontId`. The first colored fill gets id 2, after the two reserved ones.
        const ids = {
          numFmtId: numberFormat(style.n?.pattern),
          fontId: placeIn(fonts, fontXml(style)),
          fillId: argb(style.bg) ? placeIn(fills, fillXml(argb(style.bg))) : 0,
          borderId: placeIn(borders, borderXml(style.bd ?? {})),
        };
        cellXfs.push(cellFormatXml(ids, style));
        known.set(key, index);
      }
      return index;
    },
    // Returns copies, so that callers can change them without shifting the ids in this book.
    written: () => ({
      fonts: [...fonts],
      fills: [...fills],
      borders: [...borders],
      formats: [...formats],
      cellXfs: [...cellXfs],
    }),
    toXml: () => stylesXml({ fonts, fills, borders, formats, cellXfs }),
  };
}

function stylesXml({ fonts, fills, borders, formats, cellXfs }: StyleLists): string {
  const numFmts = formats.map((pattern, index) =>
    element('numFmt', { numFmtId: FIRST_CUSTOM_FORMAT + index, formatCode: pattern }),
  );
  // The file format prescribes the order of these lists.
  return element(
    'styleSheet',
    { xmlns: SPREADSHEET },
    numFmts.length > 0 ? counted('numFmts', numFmts) : '',
    counted('fonts', fonts),
    counted('fills', fills),
    counted('borders', borders),
    counted('cellStyleXfs', [element('xf', PLAIN)]),
    counted('cellXfs', cellXfs),
    counted('cellStyles', [element('cellStyle', { name: 'Normal', xfId: 0, builtinId: 0 })]),
  );
}

/**
 * Properties that don't concern the font have no effect on the text returned. A style with only a
 * fill therefore yields the same XML as the default font and gets id 0.
 */
function fontXml({ bl, it, st, ul, fs, cl }: CellStyle): string {
  const color = argb(cl);
  return element(
    'font',
    {},
    bl ? element('b') : '',
    it ? element('i') : '',
    st?.s ? element('strike') : '',
    ul?.s ? element('u') : '',
    element('sz', { val: Number.isFinite(fs) ? fs : FONT_SIZE }),
    color ? element('color', { rgb: color }) : '',
    element('name', { val: FONT_NAME }),
    element('family', { val: 2 }),
    element('charset', { val: 129 }),
  );
}

/**
 * In a solid pattern, the foreground color is the one that fills the cell.
 */
function fillXml(color: string | undefined): string {
  const colors = [element('fgColor', { rgb: color }), element('bgColor', { indexed: 64 })];
  return element('fill', {}, element('patternFill', { patternType: 'solid' }, ...colors));
}

function borderXml(border: NonNullable<CellStyle['bd']>): string {
  const sides = Object.entries(SIDES).map(([side, key]) => {
    // Each line given is written as thin, and black if it has no valid color. A side without a
    // line still gets its empty element.
    const line = border[key];
    const color = () => element('color', { rgb: argb(line?.cl) ?? 'FF000000' });
    return line ? element(side, { style: 'thin' }, color()) : element(side);
  });
  return element('border', {}, ...sides, element('diagonal'));
}

function cellFormatXml(ids: typeof PLAIN, { ht, vt, tb }: CellStyle): string {
  const alignment = { horizontal: HORIZONTAL.get(ht), vertical: VERTICAL.get(vt), wrapText: tb === 3 ? 1 : undefined };
  const isAligned = Object.values(alignment).some((value) => value !== undefined);
  // Id 0 is the default, so its attribute is left undefined.
  const applies = (applied: unknown) => (applied ? 1 : undefined);
  const attributes = {
    ...ids,
    xfId: 0,
    applyNumberFormat: applies(ids.numFmtId),
    applyFont: applies(ids.fontId),
    applyFill: applies(ids.fillId),
    applyBorder: applies(ids.borderId),
    applyAlignment: applies(isAligned),
  };
  return isAligned ? element('xf', attributes, element('alignment', alignment)) : element('xf', attributes);
}

/** Returns undefined unless the color is written as #rrggbb. */
function argb(color: ColorValue | null | undefined): string | undefined {
  const rgb = color?.rgb;
  // Excel expects the opacity first, so #e03e3e becomes FFE03E3E, which is fully opaque.
  return typeof rgb === 'string' && /^#[0-9a-f]{6}$/i.test(rgb) ? `FF${rgb.slice(1).toUpperCase()}` : undefined;
}

/** Returns the index of the entry, which is added if it is new. */
function placeIn(list: string[], entry: string): number {
  const place = list.indexOf(entry);
  // `push` returns the new length: adding to a list of two returns 3, so the index is 2.
  return place >= 0 ? place : list.push(entry) - 1;
}

function counted(name: string, items: readonly string[]): string {
  return element(name, { count: items.length }, ...items);
}
