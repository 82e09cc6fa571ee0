// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { createNewImageDocument, createRasterLayer } from '../document/documentActions.ts';
import { createEditorDocument } from '../document/editorDocument.ts';
import { createDocumentCommands } from '../editor/documentCommands.ts';
import { createImageEditor } from '../editor/imageEditor.ts';
import { createLayerCommands } from '../editor/layerCommands.ts';
import type { EditorParts } from './editorContext.ts';
import { useClipboard } from './useClipboard.ts';

const readImages = vi.hoisted(() => vi.fn(() => Promise.reject(new Error('offline'))));
vi.mock('../../project/pictures/copiedFromBoard.ts', () => ({ readCopiedFromBoard: () => ({ readImages }) }));

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

function Page({ parts }: { parts: EditorParts }) {
  useClipboard(parts);
  // A list keeps the focus after a choice.
  return <input readOnly />;
}

test('pastes its own pixels even if the clipboard still has an image of a board, and forgets them when it closes', async () => {
  const pen = new Proxy({}, { get: () => () => {} });
  const canvas = { getContext: () => pen, convertToBlob: async () => new Blob() } as unknown as OffscreenCanvas;
  vi.stubGlobal('Path2D', class {});
  vi.stubGlobal('ClipboardItem', class {});
  vi.stubGlobal('navigator', { clipboard: { write: async () => {} } });
  vi.stubGlobal('OffscreenCanvas', function createCanvas() {
    return canvas;
  });
  const frame = { x: 0, y: 0, width: 100, height: 50 };
  const { doc } = createNewImageDocument(frame, 'transparent');
  const layer = createRasterLayer('Photo', frame);
  const document = createEditorDocument({ ...doc, layers: [layer], activeLayerId: layer.id }, [
    [layer.id, 'canvas', canvas],
  ]);
  const editor = createImageEditor(document);
  const commands = createDocumentCommands(editor);
  const root = createRoot(globalThis.document.body);
  act(() => root.render(<Page parts={{ editor, commands, layers: createLayerCommands(editor) }} />));
  commands.copy();
  globalThis.document.querySelector('input')?.dispatchEvent(new Event('paste', { bubbles: true }));
  expect(editor.doc().layers).toHaveLength(2);
  expect(readImages).not.toHaveBeenCalled();
  // Another image may be copied before the user returns.
  act(() => root.unmount());
  expect(commands.pasted()).toBeNull();
  vi.unstubAllGlobals();
});
