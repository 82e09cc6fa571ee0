// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { createNewImageDocument, createRasterLayer } from '../document/documentActions.ts';
import { createEditorDocument } from '../document/editorDocument.ts';
import { createImageEditor } from '../editor/imageEditor.ts';
import { PAINT_GESTURES } from './paintTools.ts';

test('undoes a stroke together with the layer that it has created above a group', () => {
  const pen = new Proxy({}, { get: () => () => ({ addColorStop() {}, data: [] }) });
  vi.stubGlobal('OffscreenCanvas', function createCanvas(width: number, height: number) {
    return { width, height, getContext: () => pen };
  });
  const { doc } = createNewImageDocument({ width: 100, height: 50 }, 'transparent');
  const group = { ...createRasterLayer('Room'), type: 'group', collapsed: false, children: [] } as const;
  const document = createEditorDocument({ ...doc, layers: [group], activeLayerId: group.id });
  const editor = createImageEditor(document);
  const point = { x: 40, y: 10, pressure: 1, shift: false, alt: false, mod: false };
  const paint = (end: 'end' | 'cancel') => void PAINT_GESTURES.brush(editor, point)?.[end]?.(point, true);
  paint('cancel');
  expect([document.state.getState().canUndo, editor.doc().layers]).toEqual([false, [group]]);
  paint('end');
  expect(editor.doc().layers).toHaveLength(2);
  document.undo();
  expect([document.state.getState().canUndo, editor.doc().layers]).toEqual([false, [group]]);
  vi.unstubAllGlobals();
});
