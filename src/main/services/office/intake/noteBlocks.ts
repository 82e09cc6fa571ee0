/**
 * Converts the blocks of a page for a Hangul document. Content that such a document can't contain is omitted and
 * counted.
 */
import { readPicture, type VettedPicture } from '../../../../../server/shared/officeFormats/pictureInfo.ts';
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import { isRecord, type LooseRecord, listOf, recordOf } from '../../../../shared/records/looseValues.ts';

const BLOCK_TYPES = new Set<unknown>([
  ...['heading', 'paragraph', 'bulletListItem', 'numberedListItem', 'checkListItem'],
  ...['quote', 'callout', 'table', 'divider', 'pageBreak'],
]);
const AS_PARAGRAPH = new Set<unknown>(['codeBlock', 'toggleListItem']);
const MAX_JSON = 4 * 1024 * 1024;
const MAX_DEPTH = 16;
const MAX_PICTURES = 30;
const MAX_PICTURE_BYTES = 15 * 1024 * 1024;
const MAX_PICTURES_BYTES = 60 * 1024 * 1024;
const PICTURE_BLOCK_ID = /^[A-Za-z0-9_-]{1,64}$/;

export type NotePictures = ReadonlyMap<unknown, VettedPicture>;

/**
 * Returns the images by the id of their block, without those that Hangul can't display. Returns null if the note is
 * invalid.
 */
export function notePictures(list: unknown, read: typeof readPicture = readPicture): NotePictures | null {
  if (list === undefined || list === null) return new Map();
  if (!Array.isArray(list) || list.length > MAX_PICTURES) return null;
  const pictures = new Map<unknown, VettedPicture>();
  let total = 0;
  for (const { id, bytes } of list.map(recordOf)) {
    if (typeof id !== 'string' || !PICTURE_BLOCK_ID.test(id)) return null;
    if (!(bytes instanceof Uint8Array) || bytes.length > MAX_PICTURE_BYTES) return null;
    total += bytes.length;
    if (total > MAX_PICTURES_BYTES) return null;
    const facts = pictures.has(id) ? null : read(bytes);
    if (facts) pictures.set(id, { ...facts, data: bytes });
  }
  return pictures;
}

/** Returns null if the note is invalid. */
export function noteBlocksForHwpx(
  blocks: unknown,
  pictures: NotePictures,
): { blocks: PageBlock[]; skipped: number } | null {
  if (!Array.isArray(blocks) || !isWithinSize(blocks)) return null;
  let skipped = 0;

  function walk(list: readonly unknown[], depth: number): PageBlock[] | null {
    if (depth > MAX_DEPTH) return null;
    const walked: PageBlock[] = [];
    for (const entry of list) {
      const block = prepare(entry, depth);
      if (!block) return null;
      walked.push(...block);
    }
    return walked;
  }

  /** Returns one block, none, or several for a row of images. Returns null if the note is invalid. */
  function prepare(entry: unknown, depth: number): PageBlock[] | null {
    const children = isRecord(entry) && Array.isArray(entry.children) ? entry.children : null;
    const below = children ? walk(children, depth + 1) : [];
    if (!below) return null;
    if (isRecord(entry)) {
      if (entry.type === 'image' && pictures.has(entry.id)) return [blockOf(entry, 'image', below)];
      if (entry.type === 'imageRow' && children) return below;
      const type = AS_PARAGRAPH.has(entry.type) ? 'paragraph' : entry.type;
      if (typeof type === 'string' && BLOCK_TYPES.has(type)) {
        const block = blockOf(entry, type, below);
        return [type === 'table' ? { ...block, content: tableContent(recordOf(block.content)) } : block];
      }
    }
    skipped += 1;
    // Users can indent text below any block, for example below an estimate.
    return below;
  }

  const prepared = walk(blocks, 0);
  return prepared && { blocks: prepared, skipped };
}

function blockOf({ id, props, content }: LooseRecord, type: string, children: readonly PageBlock[]): PageBlock {
  return { ...(typeof id === 'string' && { id }), type, props: recordOf(props), content, children };
}

/** Cells may be plain lists of texts. */
function tableContent(content: LooseRecord): LooseRecord {
  const rows = listOf(content.rows).map((row) => ({
    ...recordOf(row),
    cells: listOf(recordOf(row).cells).map((cell) =>
      Array.isArray(cell) ? { type: 'tableCell', props: {}, content: cell } : cell,
    ),
  }));
  return { ...content, rows };
}

function isWithinSize(blocks: readonly unknown[]): boolean {
  try {
    return JSON.stringify(blocks).length <= MAX_JSON;
  } catch {
    return false;
  }
}
