import { attributeOf, childOf, childrenOf, textOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readFill } from '../drawing/fills.ts';
import { readLineElement } from '../drawing/lines.ts';
import { wholeAttribute } from '../drawing/numbers.ts';
import { resolveThemeFont } from '../drawing/themeFonts.ts';
import { readTransform } from '../drawing/transforms.ts';
import type { Fill } from '../model/appearance.ts';
import type { ElementAnchor } from '../model/elements.ts';
import type { CellBorders, TableCell, TableElement, TableStyleFlags } from '../model/table.ts';
import type { TextBody } from '../model/text.ts';
import { makeElementId } from '../slides/anchors.ts';
import type { SlideReadContext } from '../slides/readContext.ts';
import { defaultChain } from '../slides/shapes.ts';
import { readThemeFill } from '../slides/styleReferences.ts';
import type { ListStyleChain } from '../text/inheritance.ts';
import { readAnchor } from '../text/placeholders.ts';
import { DEFAULT_TEXT_INSETS, readTextBody } from '../text/textBody.ts';
import { DEFAULT_TABLE_STYLE } from './builtInStyles.ts';
import { resolveTableStyle } from './deckStyles.ts';
import {
  type CellPlace,
  styleBordersForCell,
  stylePropsForCell,
  type TableStyle,
  type TableStylePart,
} from './tableStyle.ts';

const BORDERS = { l: 'a:lnL', r: 'a:lnR', t: 'a:lnT', b: 'a:lnB' } as const;
const FLAGS = ['firstRow', 'lastRow', 'firstCol', 'lastCol', 'bandRow', 'bandCol'] as const;
const DEFAULT_BEVEL = 76_200;

/** Takes the graphic frame and the `a:tbl` in it. Returns undefined if the table has no columns or rows. */
export function readTable(
  frame: XmlElement,
  table: XmlElement,
  anchor: ElementAnchor,
  context: SlideReadContext,
): TableElement | undefined {
  const columns = childrenOf(childOf(table, 'a:tblGrid'), 'a:gridCol');
  const rows = childrenOf(table, 'a:tr');
  if (columns.length === 0 || rows.length === 0) return undefined;
  const properties = childOf(table, 'a:tblPr');
  const flags = Object.fromEntries(FLAGS.map((flag) => [flag, isSet(properties, flag)])) as TableStyleFlags;
  const style = resolveStyle(properties, rows, context);
  return {
    id: makeElementId('tbl'),
    type: 'table',
    anchor,
    transform: readTransform(childOf(frame, 'p:xfrm')),
    name: attributeOf(childOf(frame, 'p:nvGraphicFramePr', 'p:cNvPr'), 'name'),
    colWidths: columns.map((column) => wholeAttribute(column, 'w') ?? 0),
    rowHeights: rows.map((row) => wholeAttribute(row, 'h') ?? 0),
    rows: rows.map((row, rowIndex) =>
      placeCells(row, columns.length).map(({ cell, col }) => {
        const place = { flags, row: rowIndex, col, rowCount: rows.length, colCount: columns.length };
        const borders = style && styleBorders(style, place, cell);
        return readTableCell(cell, context, { part: style && stylePropsForCell(style, place), borders });
      }),
    ),
    styleId: textOf(childOf(properties, 'a:tableStyleId')) || undefined,
    styleFlags: flags,
    rtl: isSet(properties, 'rtl') || undefined,
    bgFill: style && readBackground(style, context),
  };
}

/** The right and bottom borders of a merged cell are those of the last cell that it covers. */
function styleBorders(style: TableStyle, place: CellPlace, cell: XmlElement): CellBorders {
  const endOf = (start: number, span: string) => start + Math.max(1, wholeAttribute(cell, span) ?? 1) - 1;
  const last = { ...place, row: endOf(place.row, 'rowSpan'), col: endOf(place.col, 'gridSpan') };
  const { l, t } = styleBordersForCell(style, place);
  const { r, b } = styleBordersForCell(style, last);
  return { l, t, r, b };
}

function isSet(element: XmlElement | undefined, name: string): boolean {
  return /^(1|true)$/i.test(attributeOf(element, name) ?? '');
}

/** A table without a style gets a plain grid, unless its cells set borders. */
function resolveStyle(
  properties: XmlElement | undefined,
  rows: readonly XmlElement[],
  { tableStyles, theme }: SlideReadContext,
): TableStyle | undefined {
  const named = childOf(properties, 'a:tableStyleId');
  if (named) return resolveTableStyle(textOf(named), tableStyles, theme);
  const hasLines = rows.some((row) =>
    childrenOf(row, 'a:tc').some((cell) => Object.values(BORDERS).some((name) => childOf(cell, 'a:tcPr', name))),
  );
  return hasLines ? undefined : resolveTableStyle(DEFAULT_TABLE_STYLE, tableStyles, theme);
}

function readBackground({ tblBg, tblBgRef }: TableStyle, context: SlideReadContext): Fill | undefined {
  if (tblBg || !tblBgRef) return tblBg;
  const fill = readThemeFill(tblBgRef.idx, { ...context, phClr: tblBgRef.phClr });
  return fill?.type === 'none' ? undefined : fill;
}

/** Some programs omit the cells covered by a merged cell, so the column has to be counted from the spans. */
function placeCells(row: XmlElement, columnCount: number): { cell: XmlElement; col: number }[] {
  const cells = childrenOf(row, 'a:tc');
  if (cells.length >= columnCount) return cells.map((cell, col) => ({ cell, col }));
  let next = 0;
  return cells.map((cell) => {
    const col = next;
    next += isSet(cell, 'hMerge') ? 1 : Math.max(1, wholeAttribute(cell, 'gridSpan') ?? 1);
    return { cell, col };
  });
}

export function readTableCell(
  cell: XmlElement,
  context: SlideReadContext,
  { part, borders }: { part?: TableStylePart; borders?: CellBorders } = {},
): TableCell {
  const properties = childOf(cell, 'a:tcPr');
  const fill = readFill(properties, context) ?? part?.fill;
  const span = (name: string) => {
    const count = wholeAttribute(cell, name) ?? 1;
    return count > 1 ? count : undefined;
  };
  return {
    text: readCellText(cell, properties, context, part),
    fill: fill?.type === 'none' ? undefined : fill,
    bevel: readBevel(childOf(properties, 'a:cell3D')),
    borders: readCellBorders(properties, context, borders),
    gridSpan: span('gridSpan'),
    rowSpan: span('rowSpan'),
    isTurned: !/^(horz)?$/.test(attributeOf(properties, 'vert') ?? '') || undefined,
    merged: isSet(cell, 'hMerge') || isSet(cell, 'vMerge') || undefined,
  };
}

function readCellText(
  cell: XmlElement,
  properties: XmlElement | undefined,
  context: SlideReadContext,
  part: TableStylePart | undefined,
): TextBody | undefined {
  const body = childOf(cell, 'a:txBody');
  if (!body) return undefined;
  const text = readTextBody(body, context, { chain: [...styleChain(part, context), ...defaultChain(context)] });
  const margin = (name: string, fallback: number) => wholeAttribute(properties, name) ?? fallback;
  const { l, r, t, b } = DEFAULT_TEXT_INSETS;
  text.insets = { l: margin('marL', l), r: margin('marR', r), t: margin('marT', t), b: margin('marB', b) };
  if (attributeOf(properties, 'anchor') !== undefined) text.anchor = readAnchor(properties);
  return text;
}

/** The text properties that the table style gives to a cell. */
function styleChain(part: TableStylePart | undefined, { theme }: SlideReadContext): ListStyleChain {
  if (!part) return [];
  const { bold, textColor, fontRef, font } = part;
  if (!bold && !textColor && !fontRef && !font) return [];
  const prefix = fontRef && (fontRef === 'major' ? '+mj' : '+mn');
  const themed = (slot: string) => {
    const reference = prefix && `${prefix}-${slot}`;
    const face = resolveThemeFont(reference, theme);
    return face ? { face, reference } : undefined;
  };
  const level = {
    bold,
    color: textColor,
    latinFont: font?.latin ?? themed('lt')?.face,
    latinFontRef: font?.latin ? undefined : themed('lt')?.reference,
    eaFont: font?.ea ?? themed('ea')?.face,
    eaFontRef: font?.ea ? undefined : themed('ea')?.reference,
    csFont: font?.cs ?? themed('cs')?.face,
  };
  return [{ levels: [level], src: 'table style' }];
}

function readBevel(element: XmlElement | undefined): TableCell['bevel'] {
  if (!element) return undefined;
  const bevel = childOf(element, 'a:bevel');
  return {
    widthEmu: wholeAttribute(bevel, 'w') ?? DEFAULT_BEVEL,
    preset: attributeOf(bevel, 'prst'),
    lightDir: attributeOf(childOf(element, 'a:lightRig'), 'dir'),
  };
}

/** "No line" hides the border of the table style. A line with width 0 counts as not set. */
function readCellBorders(
  properties: XmlElement | undefined,
  context: SlideReadContext,
  styleBorders: CellBorders = {},
): CellBorders | undefined {
  const borders: CellBorders = {};
  for (const [side, name] of Object.entries(BORDERS) as [keyof CellBorders, string][]) {
    const element = childOf(properties, name);
    const line = readLineElement(element, context);
    const isSilent = line === undefined || (line && attributeOf(element, 'w') === '0');
    const border = isSilent ? styleBorders[side] : line;
    if (border) borders[side] = border;
  }
  return Object.keys(borders).length > 0 ? borders : undefined;
}
