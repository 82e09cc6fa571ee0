/** Pictures that come from outside: chosen, dropped or pasted. */
import type { BoardNode, Point, Size } from '../../../shared/board/model.ts';
import { fittedSize } from '../../../shared/board/placement.ts';
import type { SavedImage } from '../assets/boardAssets.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { tellBoard } from '../canvas/notices.ts';
import type { ClipboardItemContent } from './readTransfer.ts';

export type ClipboardFailure = 'team_clipboard_unsupported' | 'commit_failed';

const LONGEST_SIDE = 360;
const GAP = 24;

export const PICTURE_FILES = 'image/png,image/jpeg,image/webp,image/gif,image/bmp';

/** Side by side from this point on, as one step of undo. True when at least one arrived. */
export async function addPictures(canvas: BoardCanvasCore, images: readonly Blob[], at: Point): Promise<boolean> {
  const saved = await Promise.all(images.map((image) => canvas.assets.saveImage(image).catch(() => null)));
  const arrived = saved.filter((image) => image !== null);
  if (arrived.length < images.length) tellBoard('canvas:notices.pictureFailed', { type: 'error' });
  let { x } = at;
  const nodes = arrived.map((image): BoardNode => {
    const size = fittedSize(image, LONGEST_SIDE);
    const node = pictureNode(image, size, { x, y: at.y });
    x += size.width + GAP;
    return node;
  });
  if (!nodes.length || !canvas.edit([{ type: 'nodes.add', nodes }]).ok) return false;
  canvas.select({ nodes: nodes.map(({ id }) => id) });
  return true;
}

/** What the clipboard holds goes to the board, except on team boards: their pictures belong to the organisation. */
export async function commitClipboardImage(
  canvas: BoardCanvasCore,
  { blob, type }: ClipboardItemContent,
  at: Point,
): Promise<boolean> {
  const failure: ClipboardFailure | null =
    canvas.assetScope()?.boardOwnership === 'team'
      ? 'team_clipboard_unsupported'
      : canvas.isEditable()
        ? null
        : 'commit_failed';
  if (failure) {
    tellBoard(`canvas:notices.${failure}`, { type: 'warning' });
    return false;
  }
  return blob !== null && type !== '' && addPictures(canvas, [blob], at);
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
  if (chosen.length) await addPictures(canvas, chosen, { x: x + width / 2 - 180, y: y + height / 2 - 180 });
}

function pictureNode({ assetId, mimeType, ...natural }: SavedImage, size: Size, position: Point): BoardNode {
  return {
    id: `ref_src_${crypto.randomUUID()}`,
    type: 'referenceNode',
    position: { x: Math.round(position.x), y: Math.round(position.y) },
    style: size,
    data: { assetId, mimeType, width: natural.width, height: natural.height, locked: false },
  };
}
