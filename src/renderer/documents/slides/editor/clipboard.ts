/**
 * Copies objects between pages and slides. The system clipboard gets them as HTML, for slides in other windows, with their
 * texts for other programs. This window keeps the images, too. When pasting, a marker shows whether something else was
 * copied since.
 */
import { z } from 'zod';
import type { TableModel } from '../../../../shared/board/table/tableModel.ts';
import { tableToHtml, tableToText } from '../../../../shared/board/table/tableTransfer.ts';
import { escapeHtml } from '../../../../shared/board/text/html.ts';
import type { DrawingSpace } from '../../../../shared/drawing/drawingDocument.ts';
import { DRAWING_IMAGE_TYPE } from '../../../../shared/drawing/drawingDocumentRepository.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, listOf, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { readSystemClipboard } from '../../../board/clipboard/readTransfer.ts';
import { readTable } from '../../../board/nodes/table/tableOfNode.ts';
import { currentAccount } from '../../../bridge/index.ts';

export interface CopiedObjects {
  /** Images are read from these slides, which can be in a project of a team while the open ones are personal. */
  documentSpace: DrawingSpace;
  documentId: string;
  objects: readonly LooseRecord[];
  /** The size of their page. */
  pageSize?: { width: number; height: number } | undefined;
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
  pageSize: z.object({ width: z.number(), height: z.number() }).optional(),
});

let copied: CopiedObjects | null = null;
/** The marker on the system clipboard. Null while it is still being written, and if writing failed. */
let mark: string | null = null;
let newestMark = '';

/** `image` shows the copied objects, for boards, pages and other programs. */
export function setCopiedObjects(next: CopiedObjects, image: Promise<Blob> | null = null): void {
  copied = next;
  mark = null;
  const written = crypto.randomUUID();
  newestMark = written;
  const { text, html: content, tag } = contentFor(next.objects);
  // Pages then paste the image of the objects instead of their texts.
  const isPicture = ({ type, sornMeasure }: LooseRecord) => type === DRAWING_IMAGE_TYPE || Boolean(sornMeasure);
  const photos = next.objects.some(isPicture) ? ' data-slide-photos' : '';
  const html = `<${tag} data-slide-objects="${written}"${photos} ${CONTENT}="${encoded(next)}">${content}</${tag}>`;
  const formats = { 'text/html': html, 'text/plain': text };
  const write = async (content: Record<string, string | Blob>) => {
    await navigator.clipboard.write([new ClipboardItem(content)]);
    if (newestMark === written) mark = written;
  };
  const writeAll = async () => {
    await write(formats);
    const png = await image;
    if (!png) return;
    // Converting a large photo takes seconds, in which the user may copy something else, also in another program.
    const current = await readSystemClipboard();
    if (current.getData('text/html').includes(written)) await write({ ...formats, 'image/png': png });
  };
  writeAll().catch((error) => console.warn('[slides] the system clipboard keeps its content:', messageOf(error)));
}

/** Copies cells of a table. They can be pasted into other cells, or as a new table. */
export function setCopiedCells(cells: TableModel): void {
  copied = null;
  newestMark = '';
  const write = async () => {
    const formats = { 'text/html': tableToHtml(cells), 'text/plain': tableToText(cells) };
    await navigator.clipboard.write([new ClipboardItem(formats)]);
  };
  write().catch((error) => console.warn('[slides] the system clipboard keeps its content:', messageOf(error)));
}

/** Returns the texts and tables for other programs, and for sheets, estimates, pages and boards. */
function contentFor(objects: readonly LooseRecord[]) {
  const parts = objects.flatMap((object) => {
    const table = object.sornTable ? readTable(object.sornTable) : null;
    const words = table ? tableToText(table) : wordsOf(object);
    return words || table ? { words, table } : [];
  });
  const text = parts.flatMap(({ words }) => words || []).join('\n');
  const linesOf = (words: string) => escapeHtml(words).replaceAll('\n', '<br>');
  // Boards would paste a table without the photos and shapes that were copied with it.
  if (parts.length === objects.length && parts.some(({ table }) => table)) {
    const html = parts.map(({ words, table }) => (table ? tableToHtml(table) : `<p>${linesOf(words)}</p>`)).join('');
    return { text, html, tag: 'div' };
  }
  // A text continues the line into which it is pasted.
  return { text, html: linesOf(text), tag: 'span' };
}

/** Measures are groups of shapes and labels. The last label is the result; a legend has one for each measure. */
function wordsOf({ text, sornMeasure, objects }: LooseRecord): string {
  if (!sornMeasure) return textOf(text);
  const labels = listOf(objects).flatMap((part) => textOf(recordOf(part).text) || []);
  return recordOf(sornMeasure).kind === 'legend' ? labels.join('\n') : (labels.at(-1) ?? '');
}

/** `html` is the content of the system clipboard. Returns null if something else was copied after the objects. */
export function copiedObjects(html: string): CopiedObjects | null {
  return copied && (mark === null || html.includes(mark)) ? copied : decoded(html);
}

/** Other accounts can't paste the objects, because the system clipboard keeps its content after a sign-out. */
function encoded({ documentSpace, documentId, objects, pageSize }: CopiedObjects): string {
  const content = { userId: currentAccount().userId, documentSpace, documentId, objects, pageSize };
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
 * Call it after a paste, so that the next one uses the images that are now in the open slides. It does nothing if the
 * objects came from another window, or if the user has copied something else during the paste.
 */
export function moveCopied(pasted: CopiedObjects, next: CopiedObjects): void {
  if (copied === pasted) copied = next;
}
