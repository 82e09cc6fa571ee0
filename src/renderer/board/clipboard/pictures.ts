/** Imports images that are chosen, dropped or pasted. */
import { nearestFreePlace } from '../../../shared/board/geometry/freePlace.ts';
import { unionOf } from '../../../shared/board/geometry/rects.ts';
import type { BoardNode, Point } from '../../../shared/board/model.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { finishOnBoard } from '../assets/finishOnBoard.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { showBoardNotice } from '../canvas/notices.ts';
import { assignToFrames } from '../gestures/frameMembers.ts';
import { takenAreas } from '../gestures/freePlace.ts';
import { MaterialFile } from '../nodes/picture/materialFile.ts';
import { imageNodeSize, newPicture } from '../nodes/picture/newPicture.ts';
import { confirmLargePictures, preparePictures, type ReadPicture, readPictures } from './importPictures.ts';
import type { ArrivingPicture } from './PastePreview.tsx';
import { type PendingAddition, startAddition } from './pendingAdditions.ts';
import type { ClipboardItemContent } from './readTransfer.ts';
import { reportRefusedFiles } from './refusedFiles.ts';

const GAP = 24;
const MIN_COLUMNS = 4;
const WINDOW_RATIO = 1.5;
/** The distance of new images from the window's edge, in pixels. */
const VIEW_MARGIN = 12;

/** The file picker accepts all images, because the program converts those that the browser can't read. */
export const PICTURE_FILES = 'image/*';

interface PlacedImage extends ArrivingPicture, ReadPicture {}

/** Larger imports show no previews. Decoding them all would take longer than the import itself. */
const MAX_PREVIEWS = 4;

/** Images are saved and added in batches, so that the first ones of a large import appear early. */
const BATCH_SIZE = 8;

export interface PictureImport {
  /** For images that are a part of a larger addition. */
  merge?: string | undefined;
}

/** One import of several images, which is one undo step. */
interface Import {
  addition: PendingAddition;
  /** The ids of all nodes, including those that are still being saved. */
  ids: string[];
  arrived: string[];
  /** An error code for each image that failed. */
  failures: string[];
}

/**
 * Adds images in rows around the given point, as one undo step, and shows previews while they are saved. Images that
 * need a conversion are added below the others, so that they don't delay them. Returns false if no image could be added.
 */
export async function addPictures(
  canvas: BoardCanvasCore,
  files: readonly Blob[],
  at: Point,
  { merge }: PictureImport = {},
): Promise<boolean> {
  const ids: string[] = [];
  const selectedBefore = canvas.selectedIds();
  const addition = startAddition(canvas.board, { merge, onCancel: () => hidePreviews(canvas, ids) });
  const current: Import = { addition, ids, arrived: [], failures: [] };
  await importPictures(canvas, files, { at, current }).finally(addition.finish);
  if (addition.isCanceled()) return true;
  showFailures(current.failures);
  if (current.arrived.length) canvas.selectAdded({ nodes: current.arrived }, selectedBefore);
  return current.arrived.length > 0;
}

async function importPictures(
  canvas: BoardCanvasCore,
  files: readonly Blob[],
  { at, current }: { at: Point; current: Import },
): Promise<void> {
  const { assets } = canvas;
  const { addition } = current;
  const others = await finishOnBoard(canvas, async () => {
    const read = await readPictures(files);
    if (!addition.isCanceled()) await savePictures(canvas, placeImages(canvas, read.pictures, at), current);
    return read.others;
  });
  const wanted = addition.isCanceled() ? [] : await confirmLargePictures(others);
  if (!wanted.length) return;
  await finishOnBoard(canvas, async () => {
    const { pictures, refused } = await preparePictures(assets, wanted);
    if (addition.isCanceled()) return;
    await savePictures(canvas, placeImages(canvas, pictures, at), current);
    reportRefusedFiles(refused);
  });
}

async function savePictures(canvas: BoardCanvasCore, placed: readonly PlacedImage[], current: Import): Promise<void> {
  const { addition, ids, arrived, failures } = current;
  ids.push(...placed.map(({ item }) => item.id));
  bringIntoView(canvas, placed);
  canvas.state.setState(({ arriving }) => ({ arriving: [...arriving, ...placed] }));
  for (let start = 0; start < placed.length && !addition.isCanceled(); start += BATCH_SIZE) {
    const together = placed.slice(start, start + BATCH_SIZE);
    const saved = await Promise.all(together.map((picture) => savedNode(canvas, picture)));
    const nodes = saved.filter((node) => typeof node !== 'string');
    failures.push(...saved.filter((node) => typeof node === 'string'));
    if (nodes.length) {
      const result = canvas.edit([{ type: 'nodes.add', nodes: assignToFrames(canvas, nodes) }], addition.undo);
      if (result.ok) arrived.push(...nodes.map(({ id }) => id));
      else failures.push(...nodes.map(() => result.reason));
      // Saved images that were never on the board count as interrupted, and would return when it is opened again.
      if (result.ok && addition.isCanceled()) addition.undoLatePart();
    }
    hidePreviews(
      canvas,
      together.map(({ item }) => item.id),
    );
  }
}

function hidePreviews({ state }: BoardCanvasCore, ids: readonly string[]): void {
  const hidden = new Set(ids);
  state.setState(({ arriving }) => ({ arriving: arriving.filter(({ item }) => !hidden.has(item.id)) }));
}

/** Errors that the user can resolve have their own message. */
const FAILURE_NOTICES = {
  asset_local_first_backpressure: 'canvas:notices.picturesFull',
  asset_local_first_outbox_backpressure: 'canvas:notices.picturesFull',
  team_asset_upload_v2_store_backpressure: 'canvas:notices.picturesFull',
  team_pending_image_journal_backpressure: 'canvas:notices.picturesFull',
  team_pending_image_journal_budget_exceeded: 'canvas:notices.picturesFull',
  ENOSPC: 'canvas:notices.picturesNoRoom',
} as const;

function showFailures(failures: readonly string[]): void {
  const noticeOf = (code: string) => {
    return Object.hasOwn(FAILURE_NOTICES, code)
      ? FAILURE_NOTICES[code as keyof typeof FAILURE_NOTICES]
      : 'canvas:notices.pictureFailed';
  };
  for (const [notice, { length: count }] of Map.groupBy(failures, noticeOf)) {
    showBoardNotice(notice, { type: 'error', duration: 0 }, { count });
  }
}

function bringIntoView(canvas: BoardCanvasCore, placed: readonly PlacedImage[]): void {
  const bounds = unionOf(placed.map(({ item }) => item));
  if (bounds) canvas.showAdded(bounds, VIEW_MARGIN);
}

/**
 * Arranges up to four images in one row, and more in rows with about the proportions of a window, at the nearest place where
 * they cover no other node.
 */
function placeImages(canvas: BoardCanvasCore, read: readonly ReadPicture[], about: Point): PlacedImage[] {
  const pictures = read.map((picture) => ({ picture, ...imageNodeSize(picture.natural) }));
  if (!pictures.length) return [];
  const columns = Math.max(MIN_COLUMNS, Math.ceil(Math.sqrt(pictures.length * WINDOW_RATIO)));
  const rows = Array.from({ length: Math.ceil(pictures.length / columns) }, (_, row) =>
    pictures.slice(row * columns, (row + 1) * columns),
  );
  const heights = rows.map((row) => Math.max(...row.map(({ height }) => height)));
  const lengthOf = (sizes: readonly number[]) => sizes.reduce((sum, size) => sum + size + GAP, -GAP);
  const width = Math.max(...rows.map((row) => lengthOf(row.map((item) => item.width))));
  const height = lengthOf(heights);
  const wanted = { x: about.x - width / 2, y: about.y - height / 2, width, height };
  const free = nearestFreePlace(wanted, takenAreas(canvas), GAP);
  let top = free.y;
  return rows.flatMap((row, index) => {
    let x = Math.round(free.x);
    const middle = top + (heights[index] ?? 0) / 2;
    top += (heights[index] ?? 0) + GAP;
    return row.map(({ picture, width, height }): PlacedImage => {
      const id = `ref_src_${crypto.randomUUID()}`;
      const item = { id, x, y: Math.round(middle - height / 2), width, height, frame: false };
      x += width + GAP;
      return { ...picture, item, preview: read.length > MAX_PREVIEWS ? null : drawPreview(picture.image, width) };
    });
  });
}

/**
 * Don't show the file itself in an `<img>`: the browser would keep its decoded pixels in memory, about 100 MB for a
 * photo, even after the preview has disappeared.
 */
function drawPreview(image: Blob, width: number): Promise<ImageBitmap | null> {
  return createImageBitmap(image, { resizeWidth: Math.max(width, 1), resizeQuality: 'medium' }).catch(() => null);
}

/** Returns the new node, or an error code if the image could not be saved. */
async function savedNode(
  { assets, pictures }: BoardCanvasCore,
  { image, natural, fileName, file, item, preview }: PlacedImage,
): Promise<BoardNode | string> {
  try {
    const saved = await assets.saveImage(image, item);
    // Reuse the preview, so that the node is not empty until the stored image is loaded.
    const shown = await preview;
    if (shown) pictures.put(saved.assetId, shown);
    const materialSize = file instanceof MaterialFile ? file.materialSize : null;
    return newPicture({ id: item.id, rect: item, saved, natural, fileName, materialSize });
  } catch (error) {
    const code = codeOf(error) ?? messageOf(error);
    console.warn('[board] a picture could not be saved:', code);
    void preview?.then((shown) => shown?.close());
    return code;
  }
}

/** Adds an image that had to be downloaded after it was pasted. */
export async function commitClipboardImage(
  canvas: BoardCanvasCore,
  { blob, type }: ClipboardItemContent,
  at: Point,
  { merge }: Pick<PictureImport, 'merge'> = {},
): Promise<boolean> {
  return blob !== null && type !== '' && addPictures(canvas, [blob], at, { merge });
}
