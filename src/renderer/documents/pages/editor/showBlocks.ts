import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import type { PageEditorCore, PagePartialBlock } from './pageSchema.tsx';

/**
 * Replaces the content of an open editor. Only the blocks that differ are replaced, so that the scroll position stays
 * while somebody else edits the page.
 */
export function showBlocks(editor: PageEditorCore, content: readonly PageBlock[]): void {
  const shown = editor.document;
  const blocks = (content.length > 0 ? content : [{ type: 'paragraph' }]) as PagePartialBlock[];
  const [before, after] = [shown.map(textOf), blocks.map(textOf)];
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start += 1;
  let end = 0;
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end += 1;

  const removed = shown.slice(start, shown.length - end);
  const added = blocks.slice(start, blocks.length - end);
  if (removed.length === 0 && added.length === 0) return;
  editor.transact((change) => {
    // Undo must only revert the user's own edits.
    change.setMeta('addToHistory', false);
    const next = shown[start];
    const previous = shown[start - 1];
    if (removed.length > 0) editor.replaceBlocks(removed, added);
    else if (next) editor.insertBlocks(added, next, 'before');
    else if (previous) editor.insertBlocks(added, previous, 'after');
  });
}

function textOf(block: object): string {
  return JSON.stringify(block);
}
