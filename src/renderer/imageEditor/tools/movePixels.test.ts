// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import type { RasterLayer } from '../../../shared/imageEditor/imageDocument.ts';
import { createNewImageDocument, createRasterLayer } from '../document/documentActions.ts';
import { createEditorDocument } from '../document/editorDocument.ts';
import { createImageEditor } from '../editor/imageEditor.ts';
import { selectedPixels } from '../editor/transformPixels.ts';
import { LAYER_GESTURES } from './layerTools.ts';
import { startMovingPixels } from './movePixels.ts';
import { paintTarget } from './paintTools.ts';

test('starts no stroke on an empty layer, because undo and saving would wait for its end', () => {
  const { doc } = createNewImageDocument({ width: 100, height: 50 }, 'transparent');
  const layer = createRasterLayer('Empty');
  const document = createEditorDocument({ ...doc, layers: [layer], activeLayerId: layer.id });
  document.select({ kind: 'rect', x: 10, y: 10, width: 20, height: 20 });
  const start = { x: 15, y: 15, pressure: 1, shift: false, alt: false, mod: false };
  expect(startMovingPixels(createImageEditor(document), start)).toBeNull();
  expect(document.isPainting()).toBe(false);
});

test('moves pixels of the layer after a mask was added to it', () => {
  const pen = new Proxy({}, { get: () => () => {} });
  const canvas = { getContext: () => pen, width: 100, height: 50 } as unknown as OffscreenCanvas;
  vi.stubGlobal('Path2D', class {});
  vi.stubGlobal('OffscreenCanvas', function createCanvas() {
    return canvas;
  });
  const frame = { x: 0, y: 0, width: 100, height: 50 };
  const { doc } = createNewImageDocument(frame, 'transparent');
  const layer = { ...createRasterLayer('Photo', frame), mask: { fill: 255, enabled: true } as const };
  const document = createEditorDocument({ ...doc, layers: [layer], activeLayerId: layer.id }, [
    [layer.id, 'canvas', canvas],
  ]);
  document.select({ kind: 'rect', x: 10, y: 10, width: 20, height: 20 });
  const editor = createImageEditor(document);
  editor.chooseLayer(layer.id, { editsMask: true });
  const changed = vi.fn();
  document.onPixels(({ field }) => changed(field));
  const start = { x: 15, y: 15, pressure: 1, shift: false, alt: false, mod: false };
  startMovingPixels(editor, start)?.move?.([{ ...start, x: 25 }]);
  expect(new Set(changed.mock.calls.flat())).toEqual(new Set(['canvas']));
  vi.unstubAllGlobals();
});

test('counts moved pixels towards the memory of the undo history', () => {
  const pen = new Proxy({}, { get: () => () => ({ data: [] }) });
  vi.stubGlobal(
    'Path2D',
    class {
      rect() {}
    },
  );
  vi.stubGlobal('OffscreenCanvas', function createCanvas(width: number, height: number) {
    return { width, height, getContext: () => pen };
  });
  const frame = { x: 0, y: 0, width: 10_000, height: 8000 };
  const { doc } = createNewImageDocument(frame, 'transparent');
  const layer = createRasterLayer('Photo', frame);
  const document = createEditorDocument({ ...doc, layers: [layer], activeLayerId: layer.id }, [
    [layer.id, 'canvas', new OffscreenCanvas(frame.width, frame.height)],
  ]);
  document.select({ kind: 'rect', ...frame });
  const start = { x: 15, y: 15, pressure: 1, shift: false, alt: false, mod: false };
  const editor = createImageEditor(document);
  for (let move = 0; move < 5; move += 1) {
    const gesture = startMovingPixels(editor, start);
    const end = { ...start, x: 25 };
    gesture?.move?.([end]);
    void gesture?.end?.(end, true);
  }
  let steps = 0;
  for (; document.state.getState().canUndo; steps += 1) document.undo();
  expect(steps).toBe(1);
  vi.unstubAllGlobals();
});

test('limits copies and shapes to the document if they are too large for a canvas', () => {
  const pen = new Proxy({}, { get: () => () => {} });
  const canvas = { getContext: () => pen } as unknown as OffscreenCanvas;
  vi.stubGlobal('Path2D', class {});
  vi.stubGlobal('OffscreenCanvas', function createCanvas() {
    return canvas;
  });
  const frame = { x: 0, y: 0, width: 8000, height: 6000 };
  const { doc } = createNewImageDocument(frame, 'transparent');
  const layer = createRasterLayer('Photo', frame);
  const document = createEditorDocument({ ...doc, layers: [layer], activeLayerId: layer.id }, [
    [layer.id, 'canvas', canvas],
  ]);
  const selection = { kind: 'rect', x: -9000, y: -7000, width: 26_000, height: 20_000 } as const;
  const editor = createImageEditor(document);
  expect(selectedPixels(editor, selection)?.box).toEqual(frame);
  const point = { x: -40_000, y: -20_000, pressure: 1, shift: false, alt: false, mod: false };
  void LAYER_GESTURES.rectangle(editor, point)?.end?.({ ...point, x: 40_000, y: 30_000 }, true);
  expect(editor.activeLayer()).toMatchObject({ type: 'raster', ...frame });
  vi.unstubAllGlobals();
});

test('paints on a new layer if the active one is too far outside the document, or a masked AI result', () => {
  const { doc } = createNewImageDocument({ width: 8000, height: 6000 }, 'transparent');
  const near = createRasterLayer('Near', { x: -4000, y: 0, width: 8000, height: 6000 });
  const far = createRasterLayer('Far', { x: 17_000, y: 13_000, width: 8000, height: 6000 });
  const origin = { tool: 'imgEdit', jobId: 'job' };
  const [whole, masked] = ['whole', 'masked'].map((id) => ({ ...near, id, origin })) as [RasterLayer, RasterLayer];
  masked.mask = { fill: 0, enabled: true, x: 0, y: 0, width: 100, height: 100 };
  const layers = [near, far, whole, masked];
  const editor = createImageEditor(createEditorDocument({ ...doc, layers, activeLayerId: near.id }));
  for (const { id } of [near, whole]) {
    editor.chooseLayer(id);
    expect(paintTarget(editor)?.layerId).toBe(id);
  }
  for (const { id } of [far, masked]) {
    editor.chooseLayer(id);
    expect(paintTarget(editor, { addsLayer: false })?.layerId).toBe(id);
    expect(layers.map((layer) => layer.id)).not.toContain(paintTarget(editor)?.layerId);
  }
});

test('paints neither on a hidden layer nor in a hidden group', () => {
  const { doc } = createNewImageDocument({ width: 100, height: 50 }, 'transparent');
  const layer = createRasterLayer('Sofa');
  const group = { ...layer, id: 'group', type: 'group', visible: false, collapsed: false, children: [layer] } as const;
  for (const layers of [[{ ...layer, visible: false }], [group]]) {
    const document = createEditorDocument({ ...doc, layers, activeLayerId: layer.id });
    expect(paintTarget(createImageEditor(document))).toBeNull();
  }
});
