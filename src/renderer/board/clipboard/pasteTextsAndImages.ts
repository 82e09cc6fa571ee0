/** Pastes texts and photos that were copied together, such as a report with a photo below each text, in their order. */
import { type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import type { BoardNode, Point, Size } from '../../../shared/board/model.ts';
import { finishOnBoard } from '../assets/finishOnBoard.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { addNode } from '../gestures/placeGesture.ts';
import { imageNodeSize, PICTURE_SIDE } from '../nodes/picture/newPicture.ts';
import { fitHeightsToText } from '../text/fitHeightToText.ts';
import { sizeOfNewText } from '../text/sizeOfNewText.ts';
import { newText } from '../tools/newNodes.ts';
import { findFreeArea } from './filePlaces.ts';
import { addFiles } from './files.ts';
import { readPictures } from './importPictures.ts';
import { startAddition } from './pendingAdditions.ts';
import { embeddedImages, readFullImages, textsAroundImages } from './readTransfer.ts';

const GAP = 24;
const IMAGES_PER_LINE = 4;
const UNKNOWN_SIZE = { width: PICTURE_SIDE, height: PICTURE_SIDE };

interface Part extends Rect {
  /** Null for images. They are added later, when they have been read in full size. */
  text: BoardNode | null;
}

/** The texts and images are one undo step. */
export async function pasteTextsAndImages(canvas: BoardCanvasCore, html: string, at: Point): Promise<void> {
  // The texts are placed only after the images are measured. They would be lost if the user left the board meanwhile.
  const { addingImages } = await finishOnBoard(canvas, () => pasteTexts(canvas, html, at));
  await addingImages;
}

/**
 * Returns before the images are added: that keeps the board open by itself, but not while it asks about large images.
 */
async function pasteTexts(
  canvas: BoardCanvasCore,
  html: string,
  at: Point,
): Promise<{ addingImages: Promise<void> | null }> {
  const reading = readFullImages(html);
  const addition = startAddition(canvas.board, { onRedo: () => void reading.then(addImages) });
  const parts = await readParts(canvas, html);
  const texts = parts.flatMap(({ text }) => text ?? []);
  const textIds = texts.map(({ id }) => id);
  if (texts.length) {
    placeInLines(parts);
    const area = findFreeArea(canvas, unionOf(parts) ?? UNKNOWN_SIZE, at);
    for (const part of parts) {
      part.x = Math.round(part.x + area.x);
      part.y = Math.round(part.y + area.y);
      const { text, x, y } = part;
      if (text) addNode(canvas, { ...text, position: { x, y } }, { undo: addition.undo, select: canvas.selectAdded });
    }
    fitHeightsToText(canvas, textIds, addition.merge);
    if (addition.isCanceled()) addition.undoLatePart();
  }
  // The texts are already visible, because the images of another project can take seconds.
  const images = await reading;
  addition.finish();
  return { addingImages: addition.isCanceled() ? null : addImages(images) };

  function addImages(images: readonly File[]): Promise<void> {
    const places = parts.filter(({ text }) => !text);
    const positionOf = (file: Blob) => {
      const place = places[images.indexOf(file as File)];
      return place && { x: place.x, y: place.y };
    };
    const column = texts.length ? { textIds, positionOf } : undefined;
    return addFiles(canvas, images, at, { merge: addition.merge, column });
  }
}

async function readParts(canvas: BoardCanvasCore, html: string): Promise<Part[]> {
  // These images are smaller than the stored ones, but have the same proportions.
  const images = embeddedImages(html);
  const { pictures } = await readPictures(images);
  const sizes = new Map<Blob, Size>(pictures.map(({ file, natural }) => [file, imageNodeSize(natural)]));
  return textsAroundImages(html).flatMap((textHtml, index): Part[] => {
    const image = images[index];
    const parts: Part[] = image ? [{ x: 0, y: 0, ...(sizes.get(image) ?? UNKNOWN_SIZE), text: null }] : [];
    if (!textHtml) return parts;
    const { node } = newText({ x: 0, y: 0 }, canvas.viewport.get());
    const written = { ...node, data: { ...node.data, textHtml } };
    const size = sizeOfNewText(written);
    return [{ x: 0, y: 0, ...size, text: { ...written, style: size } }, ...parts];
  });
}

/** Each text has a line of its own. The images between two texts are side by side. */
function placeInLines(parts: readonly Part[]): void {
  const lines: Part[][] = [];
  for (const part of parts) {
    const line = lines.at(-1);
    if (line && !part.text && !line[0]?.text && line.length < IMAGES_PER_LINE) line.push(part);
    else lines.push([part]);
  }
  let y = 0;
  for (const line of lines) {
    let x = 0;
    for (const part of line) {
      Object.assign(part, { x, y });
      x += part.width + GAP;
    }
    y += Math.max(...line.map(({ height }) => height)) + GAP;
  }
}
