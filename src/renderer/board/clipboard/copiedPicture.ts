/**
 * Copies images and sketches from a board for other programs. A single image is copied as such. Boards also find its node, in a
 * custom clipboard format that only web pages can read. The node is not added as HTML, because programs that prefer HTML would
 * then ignore the image. The clipboard has no format for several images, so they are embedded in the HTML.
 */
import type { BoardNode } from '../../../shared/board/model.ts';
import { escapeHtml } from '../../../shared/board/text/html.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { dataUrlOf } from '../assets/dataUrlOf.ts';
import { isOpaque } from '../assets/isOpaque.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { nodeDisplayTitle } from '../nodes/nodeDisplayTitle.ts';
import { drawPicture } from '../nodes/picture/drawPicture.ts';
import { finalNodeOf } from '../nodes/picture/finalPicture.ts';
import { pictureOf } from '../nodes/picture/pictureOf.ts';
import { readPicture } from '../nodes/picture/readPicture.ts';
import { type BoardClip, clipToHtml, clipToText, isImage } from './boardClip.ts';
import { drawMarks, drawSketch, type ImageMarks, marksOnImages, sketchOf } from './copiedMarks.ts';
import { readSystemClipboard } from './readTransfer.ts';

const PNG = 'image/png';
const CLIP_FORMAT = 'web text/html';

/** More images would make every copy slow, although most are only pasted on boards. */
const MAX_EMBEDDED = 12;
/** The longer side in pixels: enough for the width of a printed page. */
const EMBEDDED_SIDE = 1024;
/** Fits on a page of a text program, which would otherwise cut the image off. */
const MAX_WIDTH = 600;

/** `html` is what the copy has already put on the clipboard. */
export async function writeCopiedPictures(canvas: BoardCanvasCore, clip: BoardClip, html: string): Promise<void> {
  const images = clip.nodes.filter(isImage);
  if (images.length > MAX_EMBEDDED) return;
  const sketch = sketchOf(clip);
  const [node] = images;
  if (!node && !sketch) return;
  const isImageAlone = node && clip.nodes.length === 1 && !clip.strokes.length && !pictureOf(node).isStill;
  const writing = isImageAlone
    ? writePicture(canvas, node, html)
    : embedPictures(canvas, { clip, images, sketch, html });
  // The HTML with the nodes is already on the clipboard, so boards can still paste it.
  await writing.catch((error) => console.warn('[board] copied images are for boards alone:', messageOf(error)));
}

async function writePicture(canvas: BoardCanvasCore, node: BoardNode, html: string): Promise<void> {
  const newerCopy = followNextCopy();
  const picture = drawFinalPicture(canvas, node).then((png) => {
    newerCopy.throwIfAborted();
    return png;
  });
  const formats = { [PNG]: picture, [CLIP_FORMAT]: new Blob([html], { type: CLIP_FORMAT }) };
  await navigator.clipboard.write([new ClipboardItem(formats)]);
}

async function embedPictures(
  canvas: BoardCanvasCore,
  {
    clip,
    images,
    sketch,
    html,
  }: { clip: BoardClip; images: readonly BoardNode[]; sketch: BoardNode | null; html: string },
): Promise<void> {
  const newerCopy = followNextCopy();
  const elements = new Map<string, string>();
  const marks = marksOnImages(clip);
  // One after the other: together, they would block the window while the user pastes on a board.
  for (const node of images) {
    elements.set(node.id, await embeddedPicture(canvas, node, marks.get(node.id)));
    if (newerCopy.aborted) return;
  }
  const drawn = sketch ? await imageElement(drawSketch(sketch), nodeDisplayTitle(sketch)) : '';
  // The user may have copied something in another program meanwhile.
  const current = await readSystemClipboard();
  if (!current.getData('text/html').includes(html)) return;
  const formats = { 'text/html': clipToHtml(clip, elements) + drawn, 'text/plain': clipToText(clip) };
  await navigator.clipboard.write([new ClipboardItem(formats)]);
}

async function embeddedPicture(
  { board, assets }: BoardCanvasCore,
  node: BoardNode,
  marks: ImageMarks | undefined,
): Promise<string> {
  const { assetId, turns } = pictureOf(await finalNodeOf(board, node));
  const address = await assets.loadAsset(String(assetId), EMBEDDED_SIDE);
  if (!address) throw codedError('picture_missing');
  const surface = drawPicture(await createImageBitmap(await (await fetch(address)).blob()), turns);
  if (marks) drawMarks(surface, marks);
  return imageElement(surface, nodeDisplayTitle(node));
}

async function imageElement(surface: OffscreenCanvas, name: string): Promise<string> {
  const pen = surface.getContext('2d');
  // Word can't read the stored WebP format.
  const image = await surface.convertToBlob({ type: pen && isOpaque(pen) ? 'image/jpeg' : PNG, quality: 0.88 });
  const width = Math.min(surface.width, MAX_WIDTH);
  return `<p><img src="${await dataUrlOf(image)}" width="${width}" alt="${escapeHtml(name)}"></p>`;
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
