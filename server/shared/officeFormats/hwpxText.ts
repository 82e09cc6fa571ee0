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
  { text, bold, italic, underline, strike, color, background, href }: Pick<FlowRun, 'text'> & Partial<FlowRun>,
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
  const content = element('hp:t', {}, words);
  return element('hp:run', { charPrIDRef: charId }, href ? linkXml(href, content, shapes.newLinkId()) : content);
}

function linkXml(address: string, text: string, id: number): string {
  const isEmail = address.startsWith('mailto:');
  const command = `${address.replace(/[\\:;]/g, '\\$&')};${isEmail ? 2 : 1};0;0;`;
  const parameters = Object.entries({
    Command: command,
    Path: address,
    Category: isEmail ? 'HWPHYPERLINK_TYPE_EMAIL' : 'HWPHYPERLINK_TYPE_URL',
    TargetType: 'HWPHYPERLINK_TARGET_HYPERLINK',
    DocOpenType: 'HWPHYPERLINK_JUMP_DONTCARE',
  }).map(([name, value]) => element('hp:stringParam', { name }, escapeXml(value)));
  const begin = element(
    'hp:fieldBegin',
    { id, type: 'HYPERLINK', name: '', editable: 0, dirty: 0, zorder: -1, fieldid: id },
    element(
      'hp:parameters',
      { cnt: parameters.length + 1, name: '' },
      element('hp:integerParam', { name: 'Prop' }, '0'),
      ...parameters,
    ),
  );
  const end = element('hp:fieldEnd', { beginIDRef: id, fieldid: id });
  return element('hp:ctrl', {}, begin) + text + element('hp:ctrl', {}, end);
}
