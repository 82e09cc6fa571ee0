/** Paints on a 24-megapixel document with ten layers, and on a plain canvas of the same size. */

import {
  createNewImageDocument,
  createRasterLayer,
} from '../../../src/renderer/imageEditor/document/documentActions.ts';
import { createEditorDocument } from '../../../src/renderer/imageEditor/document/editorDocument.ts';
import type { HistoryEntry } from '../../../src/renderer/imageEditor/document/history.ts';
import { createPainting } from '../../../src/renderer/imageEditor/document/painting.ts';
import { createDocumentView } from '../../../src/renderer/imageEditor/document/view.ts';
import type { Rect } from '../../../src/shared/board/geometry/rects.ts';
import type { Size } from '../../../src/shared/board/model.ts';

const LARGE = { width: 6000, height: 4000 };
const SMALL = { width: 1200, height: 800 };
const LAYERS = 10;
const WINDOW = { width: 1350, height: 900 };
const FRAMES = 90;

type Pen = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));

function dabAt(frame: number): Rect {
  return { x: 1500 + frame * 30, y: 1200 + 600 * Math.sin(frame / 9), width: 120, height: 120 };
}

function dab(pen: Pen, { x, y, width }: Rect): void {
  pen.fillStyle = '#c33';
  pen.beginPath();
  pen.arc(x + width / 2, y + width / 2, width / 2, 0, 2 * Math.PI);
  pen.fill();
}

async function frameTime(paint: (frame: number) => void): Promise<number> {
  for (let frame = 0; frame < 5; frame += 1) {
    paint(frame);
    await nextFrame();
  }
  const start = performance.now();
  for (let frame = 0; frame < FRAMES; frame += 1) {
    paint(frame);
    await nextFrame();
  }
  return (performance.now() - start) / FRAMES;
}

function showCanvas(size: Size): HTMLCanvasElement {
  const canvas = Object.assign(document.createElement('canvas'), size);
  canvas.style.width = `${WINDOW.width}px`;
  document.body.replaceChildren(canvas);
  return canvas;
}

function openDocument(size: Size) {
  const { doc, canvases } = createNewImageDocument(size, 'white');
  const editor = createEditorDocument(doc, canvases);
  const layers = Array.from({ length: LAYERS - 1 }, (_, index) => createRasterLayer(`Layer ${index + 2}`));
  editor.change((now) => ({ ...now, layers: [...now.layers, ...layers] }));
  for (const [index, { id }] of layers.entries()) {
    const painting = editor.startPainting(id);
    painting?.draw({ x: 0, y: 0, ...size }, (pen) => {
      pen.fillStyle = `hsl(${index * 40} 60% 50% / 40%)`;
      pen.fillRect(index * 100, index * 80, size.width / 2, size.height / 2);
    });
    painting?.commit();
  }
  return { editor, layerId: layers[4]?.id ?? '' };
}

async function paintDocument(): Promise<number> {
  const { editor, layerId } = openDocument(LARGE);
  const canvas = showCanvas(WINDOW);
  const view = createDocumentView(editor);
  const viewport = { x: 0, y: 0, zoom: WINDOW.width / LARGE.width };
  view.draw(canvas, viewport);
  const painting = editor.startPainting(layerId);
  const time = await frameTime((frame) => {
    const area = dabAt(frame);
    painting?.draw(area, (pen) => dab(pen, area));
    view.draw(canvas, viewport);
  });
  painting?.commit();
  view.close();
  return time;
}

async function paintCanvas(): Promise<number> {
  const pen = showCanvas(LARGE).getContext('2d');
  if (!pen) throw new Error('This browser cannot draw');
  pen.fillStyle = 'white';
  pen.fillRect(0, 0, LARGE.width, LARGE.height);
  return frameTime((frame) => dab(pen, dabAt(frame)));
}

/** Returns how much memory undo needs for the pixels of one stroke, in MB. */
function undoMemory(size: Size): number {
  const { editor, layerId } = openDocument(size);
  const { doc } = editor.state.getState();
  const layer = doc.layers.find(({ id }) => id === layerId);
  if (!layer) throw new Error('There is no layer to paint on');
  let kept = 0;
  const onEnd = (entry: HistoryEntry | null) => {
    for (const { before, after } of entry?.patches ?? []) kept += before.data.length + after.data.length;
    for (const { before } of entry?.swaps ?? []) kept += before ? before.width * before.height * 4 : 0;
  };
  const { surfaces } = editor;
  const painting = createPainting(
    { doc, docBefore: doc, layer, field: 'canvas', selection: null, surfaces },
    { onPixels() {}, onGrow() {}, onEnd },
  );
  for (let x = 100; x < 900; x += 20) {
    const area = { x, y: 300, width: 60, height: 60 };
    painting.draw(area, (pen) => dab(pen, area));
  }
  painting.commit();
  return kept / 2 ** 20;
}

Object.assign(window, {
  measure: async () => ({
    frame: { ours: await paintDocument(), bare: await paintCanvas() },
    undo: { ours: undoMemory(LARGE), bare: undoMemory(SMALL) },
  }),
});
document.body.dataset.ready = '';
