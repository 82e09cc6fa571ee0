/** Converts cell styles to those of Excel. */
import type { Alignment, Border, BorderStyle, Borders, Cell, Fill, Font } from 'exceljs';
import { argbFromCss } from '../../../../shared/office/cssColors.ts';
import type { BorderLine, CellStyle, ColorValue } from '../../../../shared/office/workbookSnapshot.ts';

const DEFAULT_FONT = { name: '맑은 고딕', size: 11 };
const HORIZONTAL: Readonly<Record<number, Alignment['horizontal']>> = {
  1: 'left',
  2: 'center',
  3: 'right',
  4: 'justify',
  6: 'distributed',
};
/** Bottom alignment is the default in Excel. */
const VERTICAL: Readonly<Record<number, Alignment['vertical']>> = { 1: 'top', 2: 'middle' };
const WRAP = 3;
const SIDES = { top: 't', right: 'r', bottom: 'b', left: 'l' } as const;
const LINES: readonly (BorderStyle | undefined)[] = [
  undefined,
  ...(['thin', 'hair', 'dotted', 'dashed', 'dashDot', 'dashDotDot', 'double', 'medium'] as const),
  ...(['mediumDashed', 'mediumDashDot', 'mediumDashDotDot', 'slantDashDot', 'thick'] as const),
];

export function colorOf(color: ColorValue | null | undefined): { argb: string } | undefined {
  const argb = argbFromCss(color?.rgb);
  return argb ? { argb } : undefined;
}

export function fontFromSnapshotStyle(style: CellStyle): Partial<Font> | undefined {
  const color = colorOf(style.cl);
  const font: Partial<Font> = {
    ...(typeof style.ff === 'string' && style.ff && { name: style.ff }),
    ...(style.fs && { size: style.fs }),
    ...(style.bl === 1 && { bold: true }),
    ...(style.it === 1 && { italic: true }),
    ...(style.ul?.s === 1 && { underline: true }),
    ...(style.st?.s === 1 && { strike: true }),
    ...(color && { color }),
  };
  return Object.keys(font).length > 0 ? font : undefined;
}

/** Texts without a font of their own, such as sums, would have the default font of the library. */
export function fontOf(style: CellStyle): Partial<Font> {
  return { ...DEFAULT_FONT, ...fontFromSnapshotStyle(style) };
}

export function applySnapshotStyle(
  cell: Pick<Cell, 'font' | 'fill' | 'alignment' | 'border' | 'numFmt'>,
  style: CellStyle | null | undefined,
): void {
  if (!style) return;
  cell.font = fontOf(style);
  const fill = colorOf(style.bg);
  if (fill) cell.fill = solidFill({ fgColor: fill });
  const alignment = alignmentOf(style);
  if (Object.keys(alignment).length > 0) cell.alignment = alignment;
  const border = bordersOf(style);
  if (Object.keys(border).length > 0) cell.border = border;
  if (style.n?.pattern) cell.numFmt = style.n.pattern;
}

export function solidFill(color: { fgColor: { argb: string } } | { bgColor: { argb: string } }): Fill {
  return { type: 'pattern', pattern: 'solid', ...color };
}

function alignmentOf({ ht, vt, tb, tr, stf }: CellStyle): Partial<Alignment> {
  const horizontal = HORIZONTAL[ht ?? 0];
  const vertical = VERTICAL[vt ?? 0];
  // Excel turns texts counterclockwise.
  const textRotation = tr?.v === 1 ? 'vertical' : -(tr?.a ?? 0);
  return {
    ...(horizontal && { horizontal }),
    ...(vertical && { vertical }),
    ...(tb === WRAP && { wrapText: true }),
    ...(textRotation && { textRotation }),
    ...(stf === 1 && { shrinkToFit: true }),
  };
}

function bordersOf({ bd }: CellStyle): Partial<Borders> {
  const sides = Object.entries(SIDES).flatMap(([side, key]): [string, Partial<Border>][] => {
    const border = borderOf(bd?.[key]);
    return border ? [[side, border]] : [];
  });
  const [down, up] = [borderOf(bd?.tl_br), borderOf(bd?.bl_tr)];
  const diagonal = (down || up) && { ...up, ...down, up: Boolean(up), down: Boolean(down) };
  return { ...Object.fromEntries(sides), ...(diagonal && { diagonal }) };
}

function borderOf(line: BorderLine | null | undefined): Partial<Border> | undefined {
  const style = LINES[line?.s ?? 1];
  return line && style ? { style, color: colorOf(line.cl) ?? { argb: 'FF000000' } } : undefined;
}
