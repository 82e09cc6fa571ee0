import { blockToNode } from '@blocknote/core';
import { Selection, type Transaction } from 'prosemirror-state';
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import type { PageEditorCore } from './pageSchema.tsx';
import { toEditorBlocks } from './unsupported/unsupportedBlocks.ts';

/** Replaces the page with the version of another user. This also ends the undo steps, so that none of them changes it. */
export function showBlocks(editor: PageEditorCore, content: readonly PageBlock[]): void {
  const blocks = toEditorBlocks(content.length > 0 ? content : [{ type: 'paragraph' }]);
  const nodes = blocks.map((block) => blockToNode(block, editor.pmSchema));
  editor.transact((change) => {
    const { head } = change.selection;
    const page = editor.pmSchema.nodes.blockGroup?.create(null, nodes);
    // Often, nobody else has changed the page.
    if (!page || change.doc.firstChild?.eq(page)) return;
    change.replaceWith(0, change.doc.content.size, page);
    const cursor = change.doc.resolve(Math.min(head, change.doc.content.size));
    change.setSelection(Selection.near(cursor)).setMeta('addToHistory', false);
  });
}

/** Returns whether the change shows the version of another user, which must not be corrected here. */
export const isForeign = (change: Transaction): boolean => change.getMeta('addToHistory') === false;
