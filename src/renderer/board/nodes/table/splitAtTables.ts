import { pastedRichText, plainTextOf, withListMarkers } from '../../text/sanitizeBoardHtml.ts';
import { withoutLayoutTables } from './layoutTables.ts';
import { type PastedTable, readWholeTable, tablesIn } from './readCells.ts';

/** Stands for a table until the text around it is read. Unicode reserves this character for such uses. */
const TABLE_MARK = '\uFDD0';

/**
 * Splits copied HTML, such as a part of a page, into its texts and tables, because the texts of boards and slides can't
 * contain tables. Returns null if there are no tables.
 */
export function splitAtTables(html: string): { text: string; table: PastedTable | null }[] | null {
  const { body } = new DOMParser().parseFromString(withoutLayoutTables(html), 'text/html');
  const tables = tablesIn(body).flatMap((element) => {
    const { outerHTML } = element;
    const table = readWholeTable({ getData: (type) => (type === 'text/html' ? outerHTML : '') });
    if (!table) return [];
    const mark = body.ownerDocument.createElement('p');
    mark.textContent = TABLE_MARK;
    element.replaceWith(mark);
    return { text: textOf(outerHTML), table };
  });
  if (tables.length === 0) return null;
  return textOf(body.innerHTML)
    .split(TABLE_MARK)
    .flatMap((text, index) => [{ text: text.trim(), table: null }, ...tables.slice(index, index + 1)])
    .filter(({ text, table }) => text || table);
}

function textOf(html: string): string {
  return plainTextOf(withListMarkers(pastedRichText(html))).trim();
}
