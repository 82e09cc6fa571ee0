// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test } from 'vitest';
import { type PageEditorCore, pageSchema } from './pageSchema.tsx';
import { canRedo, canUndo, insertsOf, undo } from './undo.ts';

test('offers undo and redo only if there is a step or an upload to cancel', async () => {
  const editor = BlockNoteEditor.create({ schema: pageSchema }) as unknown as PageEditorCore;
  const offered = () => [canUndo(editor), canRedo(editor)];
  expect(offered(), 'before the editor is mounted').toEqual([false, false]);
  editor.mount(document.body.appendChild(document.createElement('div')));
  expect(offered()).toEqual([false, false]);
  editor.insertInlineContent('oak');
  expect(offered()).toEqual([true, false]);
  undo(editor);
  expect(offered()).toEqual([false, true]);

  const upload = Promise.withResolvers<void>();
  let shown = false;
  editor._tiptapEditor.on('transaction', () => {
    shown = canUndo(editor);
  });
  const inserted = insertsOf(editor).run(() => upload.promise);
  expect(shown, 'during an upload').toBe(true);
  upload.resolve();
  await inserted;
  expect(shown, 'after an upload that has added nothing').toBe(false);
});
