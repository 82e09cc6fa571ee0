/** Corrects what the editor copies for other programs, and for sheets, estimates and boards. */
import { tableToText } from '../../../../../shared/board/table/tableTransfer.ts';
import { hasOnlyCells, readCells, readWholeTable } from '../../../../board/nodes/table/readCells.ts';

/** The editor writes this character into empty paragraphs. Other programs show it as a box. */
const EMPTY = '\ufffc';
const EMPTY_AT_END = new RegExp(`(<p[^>]*>${EMPTY}</p>)+$`);

export function correctCopied({ html, text }: { html: string; text: string }): { html: string; text: string } {
  const corrected = html.replace(EMPTY_AT_END, '').replaceAll(EMPTY, '<br>');
  return { html: corrected, text: textOfCells(corrected) ?? text };
}

/**
 * Returns cells as tab-separated text, as spreadsheets do. The editor writes them as Markdown, which would fill the items
 * of an estimate with lines and dashes. Returns null if other content was copied, too.
 */
function textOfCells(html: string): string | null {
  const copied = { getData: (type: string) => (type === 'text/html' ? html : '') };
  if (!hasOnlyCells(copied)) return null;
  const several = readWholeTable(copied);
  if (several) return several.isWhole ? tableToText(several.table) : null;
  return readCells(copied)?.cells[0]?.[0]?.text ?? null;
}
