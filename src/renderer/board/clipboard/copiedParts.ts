import { type PastedTable, readWholeTable, tablesIn } from '../nodes/table/readCells.ts';
import { pastedRichText } from '../text/sanitizeBoardHtml.ts';
import { findEmbeddedIn, isBlankHtml } from './readTransfer.ts';

/** Separates the words of copied HTML from its tables and photos, because the texts of boards can contain neither. */
export function textAndTables(html: string): { textHtml: string; tables: PastedTable[] } {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  for (const { element } of findEmbeddedIn(body)) element.remove();
  const tables = tablesIn(body).flatMap((element) => {
    const { outerHTML } = element;
    const table = readWholeTable({ getData: (type) => (type === 'text/html' ? outerHTML : '') });
    if (table) element.remove();
    return table ?? [];
  });
  const textHtml = pastedRichText(body.innerHTML);
  return { textHtml: isBlankHtml(textHtml) ? '' : textHtml, tables };
}
