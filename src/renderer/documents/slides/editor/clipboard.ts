/**
 * Copies objects between pages and slides. The system clipboard gets them as HTML, for slides in other windows, with their
 * texts, tables and images for boards and other programs. When pasting, a marker shows whether something else was copied
 * since.
 */
import { z } from 'zod';
import type { TableModel } from '../../../../shared/board/table/tableModel.ts';
import { tableToHtml, tableToText } from '../../../../shared/board/table/tableTransfer.ts';
import { escapeHtml } from '../../../../shared/board/text/html.ts';
import type { DrawingSpace } from '../../../../shared/drawing/drawingDocument.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, textOf } from '../../../../shared/records/looseValues.ts';
import { dataUrlOf } from '../../../board/assets/dataUrlOf.ts';
import { readTable } from '../../../board/nodes/table/tableOfNode.ts';
import { currentAccount } from '../../../bridge/index.ts';

export interface CopiedObjects {
  /** Images are read from these slides, which can be in a project of a team while the open ones are personal. */
  documentSpace: DrawingSpace;
  documentId: string;
  objects: readonly LooseRecord[];
  /**
   * The images of the objects by id, or null if they could not be loaded. Without them, cut images would be lost if the
   * user deletes the slides before pasting. Other windows read the images from the slides.
   */
  images?: ReadonlyMap<string, Promise<Blob | null>>;
}

const CONTENT = 'data-slide-content';
const copiedContent = z.object({
  documentSpace: z.union([
    z.object({ kind: z.literal('personal') }),
    z.object({ kind: z.literal('team'), boardId: z.string() }),
  ]),
  documentId: z.string(),
  objects: z.array(z.record(z.string(), z.unknown())),
});

let copied: CopiedObjects | null = null;
/** The marker on the system clipboard. Null while it is still being written, and if writing failed. */
let mark: string | null = null;

/** `photos` are the copied images, or null for those that could not be loaded. */
export async function setCopiedObjects(
  next: CopiedObjects,
  photos: readonly Promise<Blob | null>[] = [],
): Promise<void> {
  copied = next;
  mark = null;
  const written = crypto.randomUUID();
  const text = next.objects.flatMap((object) => textOf(object.text) || []).join('\n');
  const lines = escapeHtml(text).replaceAll('\n', '<br>');
  const tables = next.objects.flatMap(({ sornTable }) => (sornTable ? (readTable(sornTable) ?? []) : []));
  const words = `<span data-slide-objects="${written}" ${CONTENT}="${encoded(next)}">${lines}</span>`;
  const html = [words, ...tables.map(tableToHtml)].join('');
  const isWritten = await write(html, text);
  if (isWritten && copied === next) mark = written;
  const files = (await Promise.all(photos)).filter((file) => file !== null);
  const images = await Promise.all(files.map(async (file) => `<img src="${await dataUrlOf(file)}">`));
  if (images.length && mark === written) await write(html + images.join(''), text);
}

/** Copies cells of a table. They can be pasted into other cells, or as a new table. */
export function setCopiedCells(cells: TableModel): void {
  copied = null;
  void write(tableToHtml(cells), tableToText(cells));
}

async function write(html: string, text: string): Promise<boolean> {
  try {
    await navigator.clipboard.write([new ClipboardItem({ 'text/html': html, 'text/plain': text })]);
    return true;
  } catch (error) {
    console.warn('[slides] the system clipboard keeps its content:', messageOf(error));
    return false;
  }
}

/** `html` is the content of the system clipboard. Returns null if something else was copied after the objects. */
export function copiedObjects(html: string): CopiedObjects | null {
  return copied && (mark === null || html.includes(mark)) ? copied : decoded(html);
}

/** Other accounts can't paste the objects, because the system clipboard keeps its content after a sign-out. */
function encoded({ documentSpace, documentId, objects }: CopiedObjects): string {
  const content = { userId: currentAccount().userId, documentSpace, documentId, objects };
  return encodeURIComponent(JSON.stringify(content));
}

function decoded(html: string): CopiedObjects | null {
  const content = new RegExp(`${CONTENT}="([^"]+)"`).exec(html)?.[1];
  if (!content) return null;
  try {
    const { userId, ...other } = JSON.parse(decodeURIComponent(content));
    return userId === currentAccount().userId ? copiedContent.parse(other) : null;
  } catch {
    return null; // Another program has changed the HTML.
  }
}

/**
 * Call it after a paste, so that the next one uses the images that are now in the open slides, and is placed beside this
 * one. It does nothing if the user has copied something else during the paste.
 */
export function moveCopied(pasted: CopiedObjects, next: CopiedObjects): void {
  if (copied === pasted) copied = next;
}
