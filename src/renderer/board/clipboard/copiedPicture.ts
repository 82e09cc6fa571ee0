/**
 * One picture that was copied from a board. Other programs get the picture itself; a board finds its node beside it, in a
 * format that only web pages see. As markup it would hide the picture from programs that prefer markup.
 */
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { drawPicture } from '../nodes/picture/drawPicture.ts';
import { pictureOf } from '../nodes/picture/pictureOf.ts';
import { readPicture } from '../nodes/picture/readPicture.ts';
import type { BoardClip } from './boardClip.ts';

const PNG = 'image/png';
const CLIP_FORMAT = 'web text/html';

export async function writeCopiedPicture(canvas: BoardCanvasCore, clip: BoardClip, html: string): Promise<void> {
  const [node, ...others] = clip.nodes;
  if (!node || others.length || clip.strokes.length) return;
  const { assetId, turns, isStill } = pictureOf(node);
  if (!assetId || isStill) return;
  const picture = readPicture(canvas.assets, assetId).then((image) => drawPicture(image, turns).convertToBlob());
  const formats = { [PNG]: picture, [CLIP_FORMAT]: new Blob([html], { type: CLIP_FORMAT }) };
  await navigator.clipboard
    .write([new ClipboardItem(formats)])
    // The node itself is on the clipboard already, so a board can still take it.
    .catch((error) => console.warn('[board] a copied picture is for boards alone:', messageOf(error)));
}

/** Markup of the board's own, or an empty text. */
export async function readCopiedPicture(): Promise<string> {
  const items = await navigator.clipboard.read().catch(() => []);
  const item = items.find(({ types }) => types.includes(CLIP_FORMAT));
  return item ? (await item.getType(CLIP_FORMAT)).text() : '';
}
