/** Pictures that come from outside: chosen, dropped or pasted. */
import type { BoardNode, Point, Size } from '../../../shared/board/model.ts';
import { fittedSize } from '../../../shared/board/placement.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { tellBoard } from '../canvas/notices.ts';
import type { ArrivingPicture } from './PastePreview.tsx';
import type { ClipboardItemContent } from './readTransfer.ts';

export type ClipboardFailure = 'team_clipboard_unsupported' | 'commit_failed';

const LONGEST_SIDE = 360;
const GAP = 24;
const LONGEST_ROW = 4;
const WINDOW_RATIO = 1.5;

export const PICTURE_FILES = 'image/png,image/jpeg,image/webp,image/gif,image/bmp';

interface PlacedImage extends ArrivingPicture {
  image: Blob;
}

/** In rows about this point, as one step of undo; seen there while they are saved. True when one arrived. */
export async function addPictures(canvas: BoardCanvasCore, images: readonly Blob[], at: Point): Promise<boolean> {
  const placed = await placeImages(images, at);
  const ids = new Set(placed.map(({ item }) => item.id));
  canvas.state.setState(({ arriving }) => ({ arriving: [...arriving, ...placed] }));
  try {
    const nodes = await Promise.all(placed.map((picture) => savedNode(canvas, picture)));
    const arrived = nodes.filter((node) => node !== null);
    if (arrived.length < images.length) tellBoard('canvas:notices.pictureFailed', { type: 'error' });
    if (!arrived.length || !canvas.edit([{ type: 'nodes.add', nodes: arrived }]).ok) return false;
    canvas.select({ nodes: arrived.map(({ id }) => id) });
    return true;
  } finally {
    canvas.state.setState(({ arriving }) => ({ arriving: arriving.filter(({ item }) => !ids.has(item.id)) }));
    for (const { pictureUrl } of placed) if (pictureUrl) URL.revokeObjectURL(pictureUrl);
  }
}

/** A few side by side, many in rows that together are about as wide as a window. What is no picture is left out here. */
async function placeImages(images: readonly Blob[], about: Point): Promise<PlacedImage[]> {
  const sizes = await Promise.all(images.map(naturalSizeOf));
  const pictures = images.flatMap((image, index) => {
    const natural = sizes[index];
    return natural ? [{ image, ...fittedSize(natural, LONGEST_SIDE) }] : [];
  });
  const columns = Math.max(LONGEST_ROW, Math.ceil(Math.sqrt(pictures.length * WINDOW_RATIO)));
  const rows = Array.from({ length: Math.ceil(pictures.length / columns) }, (_, row) =>
    pictures.slice(row * columns, (row + 1) * columns),
  );
  const heights = rows.map((row) => Math.max(...row.map(({ height }) => height)));
  const lengthOf = (sizes: readonly number[]) => sizes.reduce((sum, size) => sum + size + GAP, -GAP);
  const left = about.x - Math.max(...rows.map((row) => lengthOf(row.map(({ width }) => width)))) / 2;
  let top = about.y - lengthOf(heights) / 2;
  return rows.flatMap((row, index) => {
    let x = Math.round(left);
    const middle = top + (heights[index] ?? 0) / 2;
    top += (heights[index] ?? 0) + GAP;
    return row.map(({ image, width, height }): PlacedImage => {
      const id = `ref_src_${crypto.randomUUID()}`;
      const item = { id, x, y: Math.round(middle - height / 2), width, height, frame: false };
      x += width + GAP;
      return { image, item, pictureUrl: URL.createObjectURL(image) };
    });
  });
}

async function naturalSizeOf(image: Blob): Promise<Size | null> {
  const bitmap = await createImageBitmap(image).catch(() => null);
  const size = bitmap && { width: bitmap.width, height: bitmap.height };
  bitmap?.close();
  return size;
}

async function savedNode(
  { assets, pictures }: BoardCanvasCore,
  { image, item }: PlacedImage,
): Promise<BoardNode | null> {
  const saved = await assets.saveImage(image).catch(() => null);
  if (!saved) return null;
  const { assetId, mimeType, width, height } = saved;
  // The node shows the picture at once, not only when it has come back from the store.
  pictures.put(assetId, await createImageBitmap(image, { resizeWidth: item.width, resizeQuality: 'medium' }));
  return {
    id: item.id,
    type: 'referenceNode',
    position: { x: item.x, y: item.y },
    style: { width: item.width, height: item.height },
    data: { assetId, mimeType, width, height, locked: false },
  };
}

/** Not on team boards, whose pictures belong to the organisation. Says why when the board takes none. */
export function takesClipboardImages(canvas: BoardCanvasCore): boolean {
  const isTeam = canvas.assetScope()?.boardOwnership === 'team';
  if (!isTeam && canvas.isEditable()) return true;
  const failure: ClipboardFailure = isTeam ? 'team_clipboard_unsupported' : 'commit_failed';
  tellBoard(`canvas:notices.${failure}`, { type: 'warning' });
  return false;
}

export async function commitClipboardImage(
  canvas: BoardCanvasCore,
  { blob, type }: ClipboardItemContent,
  at: Point,
): Promise<boolean> {
  return takesClipboardImages(canvas) && blob !== null && type !== '' && addPictures(canvas, [blob], at);
}

export async function choosePictures(canvas: BoardCanvasCore): Promise<void> {
  const field = document.createElement('input');
  field.type = 'file';
  field.accept = PICTURE_FILES;
  field.multiple = true;
  const chosen = await new Promise<File[]>((resolve) => {
    field.onchange = () => resolve([...(field.files ?? [])]);
    field.oncancel = () => resolve([]);
    field.click();
  });
  const { x, y, width, height } = canvas.viewport.visible();
  if (chosen.length) await addPictures(canvas, chosen, { x: x + width / 2, y: y + height / 2 });
}
