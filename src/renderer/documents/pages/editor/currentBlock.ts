/** Finds the block that a command or a handle changes. */
import { Selection } from 'prosemirror-state';
import type { PageEditorCore } from './pageSchema.tsx';

/** Returns the outer block with this id, otherwise the one with the cursor, otherwise the last one. */
export function findCurrentBlock(editor: PageEditorCore, blockId: string | null) {
  return editor.document.find(({ id }) => id === blockId) ?? blockAtCursor(editor) ?? editor.document.at(-1);
}

function blockAtCursor(editor: PageEditorCore) {
  try {
    return editor.getTextCursorPosition().block;
  } catch {
    return undefined; // The selection is not in a block, for example while the whole page is replaced.
  }
}

export type PageBlockInEditor = NonNullable<ReturnType<PageEditorCore['getBlock']>>;

/**
 * Moves the cursor to the block whose handle is used, so that the ribbon applies to that block. A selection that
 * contains the block is kept, because the menu of the handle deletes all selected blocks. Returns false if the block
 * does not exist.
 */
export function selectBlockForHandle(editor: PageEditorCore, blockElement: Element | null): boolean {
  const view = editor.prosemirrorView;
  if (!view || !blockElement || !view.dom.contains(blockElement)) return false;
  const { doc, selection } = view.state;
  const $start = doc.resolve(view.posAtDOM(blockElement, 0));
  const id = blockElement.getAttribute('data-id');
  for (let depth = $start.depth; depth > 0; depth -= 1) {
    if ($start.node(depth).attrs.id !== id) continue;
    const isIncluded = selection.from < $start.after(depth) && selection.to > $start.before(depth);
    if (!isIncluded) view.dispatch(view.state.tr.setSelection(Selection.near(doc.resolve($start.start(depth)))));
    return true;
  }
  return false;
}
