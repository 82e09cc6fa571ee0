/** Pastes texts, tables and photos that were copied together, such as a report with a photo below each text, in their order. */
import { type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import type { BoardNode, Point, Size } from '../../../shared/board/model.ts';
import { finishOnBoard } from '../assets/finishOnBoard.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { sizeOf } from '../canvas/scene.ts';
import { addNode } from '../gestures/placeGesture.ts';
import { imageNodeSize, PICTURE_SIDE } from '../nodes/picture/newPicture.ts';
import { fitRows, heightOfNewTable } from '../nodes/table/fitRows.ts';
import { fitHeightsToText } from '../text/fitHeightToText.ts';
import { sizeOfNewText } from '../text/sizeOfNewText.ts';
import { newText, readableTable } from '../tools/newNodes.ts';
import type { CopiedPart } from './copiedParts.ts';
import { findFreeArea } from './filePlaces.ts';
import { addFiles } from './files.ts';
import { readPictures } from './importPictures.ts';
import { startAddition } from './pendingAdditions.ts';
import { embeddedImages, readFullImages } from './readTransfer.ts';

const GAP = 24;
const IMAGES_PER_LINE = 4;
const UNKNOWN_SIZE = { width: PICTURE_SIDE, height: PICTURE_SIDE };

interface Part extends Rect {
  /** Null for images. They are added later, when they have been read in full size. */
  node: BoardNode | null;
}

interface Copied {
  html: string;
  parts: readonly CopiedPart[];
}

/** Everything is one undo step. */
export async function pasteParts(canvas: BoardCanvasCore, copied: Copied, at: Point): Promise<void> {
  // The texts are placed only after the images are measured. They would be lost if the user left the board meanwhile.
  const { addingImages } = await finishOnBoard(canvas, () => pasteTextsAndTables(canvas, copied, at));
  await addingImages;
}

/**
 * Returns before the images are added: that keeps the board open by itself, but not while it asks about large images.
 */
async function pasteTextsAndTables(
  canvas: BoardCanvasCore,
  { html, parts: copied }: Copied,
  at: Point,
): Promise<{ addingImages: Promise<void> | null }> {
  const reading = readFullImages(html);
  const addition = startAddition(canvas.board);
  const parts = await measureParts(canvas, html, copied);
  const nodes = parts.flatMap(({ node }) => node ?? []);
  const nodeIds = nodes.map(({ id }) => id);
  if (nodes.length) {
    placeInLines(parts);
    const area = findFreeArea(canvas, unionOf(parts) ?? UNKNOWN_SIZE, at);
    for (const part of parts) {
      part.x = Math.round(part.x + area.x);
      part.y = Math.round(part.y + area.y);
      const { node, x, y } = part;
      if (node) addNode(canvas, { ...node, position: { x, y } }, { undo: addition.undo, select: canvas.selectAdded });
    }
    // Otherwise, the next paste would overwrite the new table.
    canvas.state.setState({ cells: null });
    canvas.selectAdded({ nodes: nodeIds });
    fitHeightsToText(canvas, nodeIds, addition.merge);
    for (const { id, type } of nodes) if (type === 'tableNode') fitRows(canvas, id, addition.merge);
    if (addition.isCanceled()) addition.undoLatePart();
  }
  // The texts and tables are already visible, because the images of another project can take seconds.
  const images = await reading;
  addition.finish();
  return { addingImages: addition.isCanceled() ? null : addImages(images) };

  function addImages(images: readonly File[]): Promise<void> {
    const places = parts.filter(({ node }) => !node);
    const positionOf = (file: Blob) => {
      const place = places[images.indexOf(file as File)];
      return place && { x: place.x, y: place.y };
    };
    const column = nodes.length ? { nodeIds, positionOf } : undefined;
    return addFiles(canvas, images, at, { merge: addition.merge, column });
  }
}

async function measureParts(canvas: BoardCanvasCore, html: string, copied: readonly CopiedPart[]): Promise<Part[]> {
  // These images are smaller than the stored ones, but have the same proportions.
  const images = embeddedImages(html);
  const { pictures } = await readPictures(images);
  const sizes = new Map<Blob, Size>(pictures.map(({ file, natural }) => [file, imageNodeSize(natural)]));
  const remaining = images.values();
  const view = canvas.viewport.get();
  return copied.map((part): Part => {
    if (part.kind === 'image') {
      const image = remaining.next().value;
      return { x: 0, y: 0, ...((image && sizes.get(image)) ?? UNKNOWN_SIZE), node: null };
    }
    if (part.kind === 'table') {
      const node = readableTable(part.table.table, view.zoom);
      return { x: 0, y: 0, ...sizeOf(node), height: heightOfNewTable(node), node };
    }
    const { node } = newText({ x: 0, y: 0 }, view);
    const written = { ...node, data: { ...node.data, textHtml: part.textHtml } };
    const size = sizeOfNewText(written);
    return { x: 0, y: 0, ...size, node: { ...written, style: size } };
  });
}

/** Each text and table has a line of its own. The images between them are side by side. */
function placeInLines(parts: readonly Part[]): void {
  const lines: Part[][] = [];
  for (const part of parts) {
    const line = lines.at(-1);
    if (line && !part.node && !line[0]?.node && line.length < IMAGES_PER_LINE) line.push(part);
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
