// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { createDocumentCommands } from './documentCommands.ts';
import type { ImageEditor } from './imageEditor.ts';

test('does not enlarge a document beyond the size that can be saved', () => {
  const change = vi.fn();
  const editor = { document: { change }, ui: { setState() {} }, fit() {} } as unknown as ImageEditor;
  const { crop } = createDocumentCommands(editor);
  crop({ x: -500, y: 0, width: 10_500, height: 8_000 });
  expect(change).not.toHaveBeenCalled();
  crop({ x: -500, y: 0, width: 10_000, height: 8_000 });
  expect(change).toHaveBeenCalledOnce();
});
