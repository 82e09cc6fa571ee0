/** Keeps the open document up to date while other computers save it. */
import { messageOf } from '../../../shared/errors/codedError.ts';
import { useReturnToWindow } from '../../platform/useReturnToWindow.ts';
import type { ImageDocSession } from '../document/session.ts';
import { type EditorUi, hasUnfinishedEdit } from '../editor/imageEditor.ts';
import { useImageEditor } from './editorContext.ts';

export function useNewerVersions(session: ImageDocSession): void {
  const { editor } = useImageEditor();
  const check = () =>
    session
      .loadNewerVersion(() => hasOpenChange(editor.ui.getState()))
      // Without a connection, this fails each time. Saving reports the error.
      .catch((error) => console.warn('[image editor] no check for a newer version:', messageOf(error)));
  useReturnToWindow(check);
}

/** Returns whether the user is in the middle of a change that is not part of the document yet. */
function hasOpenChange(ui: EditorUi): boolean {
  const { moving, draft, textId, isBusy } = ui;
  return isBusy || hasUnfinishedEdit(ui) || [moving, draft, textId].some((change) => change !== null);
}
