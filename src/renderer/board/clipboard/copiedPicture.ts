/**
 * Copies a single image from a board for other programs. Boards also find its node, in a custom clipboard format that only web
 * pages can read. The node is not added as HTML, because programs that prefer HTML would then ignore the image.
 */
import type { BoardNode } from '../../../shared/board/model.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { drawPicture } from '../nodes/picture/drawPicture.ts';
import { finalNodeOf } from '../nodes/picture/finalPicture.ts';
import { pictureOf } from '../nodes/picture/pictureOf.ts';
import { readPicture } from '../nodes/picture/readPicture.ts';
import { type BoardClip, isImage } from './boardClip.ts';

const PNG = 'image/png';
const CLIP_FORMAT = 'web text/html';

/** `html` is what the copy has already put on the clipboard. */
export async function writeCopiedPicture(canvas: BoardCanvasCore, clip: BoardClip, html: string): Promise<void> {
  const [node, ...others] = clip.nodes;
  if (!node || others.length + clip.strokes.length > 0 || !isImage(node) || pictureOf(node).isStill) return;
  const newerCopy = followNextCopy();
  const picture = drawFinalPicture(canvas, node).then((png) => {
    newerCopy.throwIfAborted();
    return png;
  });
  const formats = { [PNG]: picture, [CLIP_FORMAT]: new Blob([html], { type: CLIP_FORMAT }) };
  // The HTML with the node is already on the clipboard, so boards can still paste it.
  await navigator.clipboard
    .write([new ClipboardItem(formats)])
    .catch((error) => console.warn('[board] a copied image is for boards alone:', messageOf(error)));
}

async function drawFinalPicture({ board, assets }: BoardCanvasCore, node: BoardNode): Promise<Blob> {
  const { assetId, turns } = pictureOf(await finalNodeOf(board, node));
  return drawPicture(await readPicture(assets, String(assetId)), turns).convertToBlob();
}

/**
 * Aborts when the user copies something else. Large photos take seconds, and must not replace what was copied in the
 * meantime.
 */
function followNextCopy(): AbortSignal {
  const ending = new AbortController();
  const { signal } = ending;
  // The current event has already passed the window, so these listeners only receive the next one.
  for (const type of ['copy', 'cut']) addEventListener(type, () => ending.abort(), { capture: true, signal });
  return signal;
}

/** Returns the HTML of a copied board clip, or an empty string. */
export async function readCopiedPicture(): Promise<string> {
  const items = await navigator.clipboard.read().catch(() => []);
  const item = items.find(({ types }) => types.includes(CLIP_FORMAT));
  return item ? (await item.getType(CLIP_FORMAT)).text() : '';
}
