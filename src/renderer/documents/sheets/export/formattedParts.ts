import type { CellStyle } from '../../../../shared/office/workbookSnapshot.ts';
import { listOf, recordOf } from '../../../../shared/records/looseValues.ts';

export interface FormattedPart {
  text: string;
  /** Null for the format of the cell. */
  style: CellStyle | null;
}

/**
 * Splits a text with several formats, which the editor stores as a small document in `p` of the cell. Returns undefined
 * for other cells.
 */
export function formattedParts(document: unknown): FormattedPart[] | undefined {
  const { dataStream, textRuns } = recordOf(recordOf(document).body);
  if (typeof dataStream !== 'string') return undefined;
  const text = dataStream.replace(/\r\n$/, '').replaceAll('\r', '\n');
  const parts: FormattedPart[] = [];
  let at = 0;
  const add = (end: number, style: CellStyle | null): void => {
    if (end > at) parts.push({ text: text.slice(at, end), style });
    at = Math.max(at, end);
  };
  for (const { st, ed, ts } of listOf(textRuns).map(recordOf)) {
    add(Number(st), null);
    add(Number(ed), recordOf(ts) as CellStyle);
  }
  add(text.length, null);
  return parts;
}

/** Returns the address of the first link in a text that the editor stores as a document. */
export function linkIn(document: unknown): string | undefined {
  const [link] = listOf(recordOf(recordOf(document).body).customRanges).map(recordOf);
  const address = recordOf(link?.properties).url;
  return typeof address === 'string' ? address : undefined;
}
