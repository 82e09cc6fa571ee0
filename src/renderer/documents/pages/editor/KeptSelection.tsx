import { useBlockNoteEditor } from '@blocknote/react';
import { type ReactNode, useRef } from 'react';

/**
 * Contains controls of the editor. In a table, some of them move the cursor to the first cell, which would get the next letters, or
 * deselect letters.
 */
export function KeptSelection({ children }: { children: ReactNode }) {
  const editor = useBlockNoteEditor();
  const before = useRef(editor.prosemirrorState);
  const remember = () => {
    before.current = editor.prosemirrorState;
  };
  const restore = () => {
    const { doc, selection } = editor.prosemirrorState;
    // Commands that add or remove something choose the next place themselves.
    if (doc.content.size !== before.current.doc.content.size) return;
    const kept = before.current.selection.getBookmark().resolve(doc);
    if (!kept.eq(selection)) editor.transact((change) => change.setSelection(kept));
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only the controls inside are used
    <div role="presentation" style={{ display: 'contents' }} onClickCapture={remember} onClick={restore}>
      {children}
    </div>
  );
}
