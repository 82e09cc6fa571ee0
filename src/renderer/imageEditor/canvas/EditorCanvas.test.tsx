// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { createNewImageDocument } from '../document/documentActions.ts';
import { createEditorDocument } from '../document/editorDocument.ts';
import { createImageEditor } from '../editor/imageEditor.ts';
import { EditorContext, type EditorParts } from '../page/editorContext.ts';
import { openTextAt } from '../tools/layerTools.ts';
import { EditorCanvas } from './EditorCanvas.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
vi.mock('./Overlay.tsx', () => ({ Overlay: () => null }));
vi.mock('../document/view.ts', () => ({
  createDocumentView: () => ({ onChange: () => () => {}, draw() {}, close() {} }),
}));
vi.mock('../tools/layerTools.ts', async (load) => ({
  ...(await load<typeof import('../tools/layerTools.ts')>()),
  openTextAt: vi.fn(),
}));
vi.stubGlobal(
  'ResizeObserver',
  class {
    observe() {}
    disconnect() {}
  },
);

test('a double click opens the text below it, but not through the zoom buttons or on a locked canvas', () => {
  const { doc } = createNewImageDocument({ width: 100, height: 50 }, 'transparent');
  const editor = createImageEditor(createEditorDocument(doc));
  editor.chooseTool('move');
  const root = createRoot(document.body);
  act(() =>
    root.render(
      <EditorContext value={{ editor } as EditorParts}>
        <EditorCanvas onMenu={() => {}}>
          <button type="button" onPointerDown={(event) => event.stopPropagation()} />
        </EditorCanvas>
      </EditorContext>,
    ),
  );
  const canvas = document.querySelector('[data-image-canvas]') as HTMLElement;
  canvas.setPointerCapture = () => {};
  const opensText = (target: Element | null) => {
    vi.mocked(openTextAt).mockClear();
    for (const type of ['pointerdown', 'pointerup', 'pointerdown', 'pointerup', 'dblclick'])
      act(() => void target?.dispatchEvent(new PointerEvent(type, { pointerId: 1, bubbles: true })));
    return vi.mocked(openTextAt).mock.calls.length > 0;
  };
  expect([canvas, document.querySelector('button')].map(opensText)).toEqual([true, false]);
  act(() => editor.ui.setState({ isBusy: true }));
  expect(opensText(canvas)).toBe(false);
  act(() => root.unmount());
});
