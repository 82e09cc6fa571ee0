/** Undo in the page editor. It also cancels images that are still being uploaded. */
import { type CancelableInserts, createCancelableInserts } from '../../../../shared/async/cancelableInserts.ts';
import type { PageEditorCore } from './pageSchema.tsx';

const inserts = new WeakMap<PageEditorCore, CancelableInserts>();

export function insertsOf(editor: PageEditorCore): CancelableInserts {
  const create = () =>
    createCancelableInserts(
      () => editor.prosemirrorState.doc,
      (one, other) => one.eq(other),
    );
  const known = inserts.get(editor) ?? create();
  inserts.set(editor, known);
  return known;
}

export function undo(editor: PageEditorCore): void {
  if (!insertsOf(editor).cancelLatest()) editor.undo();
}
