/** Writes text with uniform formatting for a Hangul document. */
import type { ShapeBook } from './hwpxShapeBook.ts';
import type { FlowRun } from './pageFlow.ts';
import { element, escapeXml } from './xml.ts';

/** Formatting that text inherits from its paragraph or cell. */
export interface InheritedFormatting {
  height: number;
  bold: boolean;
  italic: boolean;
  color: string | null;
}

export function hwpxRun(
  { text, bold, italic, underline, strike, color, background }: Pick<FlowRun, 'text'> & Partial<FlowRun>,
  around: InheritedFormatting,
  shapes: ShapeBook,
): string {
  const charId = shapes.charId({
    height: around.height,
    bold: bold || around.bold,
    italic: italic || around.italic,
    underline: underline ?? false,
    strike: strike ?? false,
    color: color ?? around.color,
    shade: background ?? null,
  });
  const words = escapeXml(text).replaceAll('\n', element('hp:lineBreak')).replaceAll('\t', element('hp:tab'));
  return element('hp:run', { charPrIDRef: charId }, element('hp:t', {}, words));
}
