import { pastedRichText, plainTextOf, withListMarkers } from '../../text/sanitizeBoardHtml.ts';
import { type PastedTable, readWholeTable } from './readCells.ts';

/**
 * Splits copied HTML, such as a part of a page, into its texts and tables, because the texts of boards and slides can't
 * contain tables. Returns null if there are no tables.
 */
export function splitAtTables(html: string): { text: string; table: PastedTable | null }[] | null {
  const page = new DOMParser().parseFromString(html, 'text/html');
  const parts: { isTable: boolean; content: HTMLElement }[] = [];
  for (const node of [...page.body.childNodes]) {
    const isTable = node instanceof Element && node.matches('table, .page-estimate');
    // In an element of `document`, images would be loaded, and their event handlers would run.
    if (isTable || parts.at(-1)?.isTable !== false) parts.push({ isTable, content: page.createElement('div') });
    parts.at(-1)?.content.append(node);
  }
  if (!parts.some(({ isTable }) => isTable)) return null;
  return parts
    .map(({ isTable, content: { innerHTML } }) => ({
      text: plainTextOf(withListMarkers(pastedRichText(innerHTML))).trim(),
      table: isTable ? readWholeTable({ getData: (type) => (type === 'text/html' ? innerHTML : '') }) : null,
    }))
    .filter(({ text, table }) => text || table);
}
