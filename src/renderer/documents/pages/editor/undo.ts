/** Undo in the page editor. It also cancels images that are still being uploaded. */

import { HistoryExtension } from '@blocknote/core/extensions';
import { type CancelableInserts, createCancelableInserts } from '../../../../shared/async/cancelableInserts.ts';
import { delayPageCopiesDuring } from '../state/pictureInserts.ts';
import type { PageEditorCore } from './pageSchema.tsx';
import { openPage } from './pictures/pagePictures.ts';

const inserts = new WeakMap<PageEditorCore, CancelableInserts>();

export function insertsOf(editor: PageEditorCore): CancelableInserts {
  const create = (): CancelableInserts => {
    const created = createCancelableInserts(
      () => editor.prosemirrorState.doc,
      (one, other) => one.eq(other),
    );
    // The ribbon checks after each transaction whether there is something to undo, so an empty one is enough.
    const updateUndoButton = (): void => {
      // The user may have left the page during the upload.
      if (!editor.headless) editor.transact((change) => change.setMeta('updatesUndoButton', true));
    };
    return {
      ...created,
      run(insert) {
        const inserted = created.run(insert);
        updateUndoButton();
        void inserted.then(updateUndoButton, updateUndoButton);
        const page = openPage();
        return page ? delayPageCopiesDuring(page, inserted) : inserted;
      },
    };
  };
  const known = inserts.get(editor) ?? create();
  inserts.set(editor, known);
  return known;
}

export function canUndo(editor: PageEditorCore): boolean {
  const { undoCommand } = editor.getExtension(HistoryExtension) ?? {};
  return (undoCommand !== undefined && editor.canExec(undoCommand)) || insertsOf(editor).hasPending();
}

export function canRedo(editor: PageEditorCore): boolean {
  const { redoCommand } = editor.getExtension(HistoryExtension) ?? {};
  return redoCommand !== undefined && editor.canExec(redoCommand);
}

export function undo(editor: PageEditorCore): void {
  if (!insertsOf(editor).cancelLatest()) editor.undo();
}

/** Call it before a paste. Otherwise, undo would also remove what the user has typed less than half a second before. */
export function beginUndoStep(editor: PageEditorCore): void {
  editor.transact((change) => change.setMeta('closeHistory$', true));
}
