/**
 * Continues the numbers of a list when it is split or loses its first item. Only the first item stores where the numbers
 * start, so the next clause of a contract would become number 1.
 */
import { createExtension } from '@blocknote/core';
import type { Node } from 'prosemirror-model';
import { Plugin, type Transaction } from 'prosemirror-state';
import { isForeign } from '../showBlocks.ts';
import { isTextEdit } from './isTextEdit.ts';

/** A list before the change. */
interface List {
  start: number;
  /** The block that contains the list, or null if it isn't indented. */
  parentId: string | null;
  firstId: string;
}

/** The list of each block before the change, or null for blocks that were not in one. */
type Lists = Map<string, List | null>;

export const continuedNumbers = createExtension(() => ({
  key: 'continuedNumbers',
  prosemirrorPlugins: [
    new Plugin({
      appendTransaction(transactions, before, after) {
        if (!transactions.some(isNewEdit) || transactions.some(isForeign) || isTextEdit(before.doc, after.doc))
          return null;
        const lists: Lists = new Map();
        if (before.doc.firstChild) readLists(before.doc.firstChild, null, lists);
        const change = after.tr;
        if (after.doc.firstChild) continueLists(change, after.doc.firstChild, 0, null, lists);
        return change.docChanged ? change : null;
      },
    }),
  ],
}));

/** Returns false for an undo or redo, and for what other extensions add to it. */
function isNewEdit(change: Transaction): boolean {
  const first: Transaction = change.getMeta('appendedTransaction') ?? change;
  return change.docChanged && !first.getMeta('history$');
}

const isNumbered = (block: Node) => block.firstChild?.type.name === 'numberedListItem';

function readLists(group: Node, parentId: string | null, lists: Lists): void {
  let list: List | null = null;
  for (const block of group.children) {
    const { id } = block.attrs;
    list = isNumbered(block) ? (list ?? { start: block.firstChild?.attrs.start || 1, parentId, firstId: id }) : null;
    lists.set(id, list);
    if (block.childCount > 1 && block.lastChild) readLists(block.lastChild, id, lists);
  }
}

function continueLists(
  change: Transaction,
  group: Node,
  position: number,
  parentId: string | null,
  lists: Lists,
): void {
  /** The latest number of each part of the former lists. */
  const parts = new Map<List, { last: number }>();
  let part: { last: number } | null = null;
  group.forEach((block, offset, index) => {
    const { id } = block.attrs;
    const blockPosition = position + 1 + offset;
    const list = lists.get(id);
    if (!isNumbered(block)) part = null;
    else {
      const stored = block.firstChild?.attrs.start || 1;
      const above = list && parts.get(list);
      const below = lists.get(group.maybeChild(index + 1)?.attrs.id);
      let start = stored;
      if (part) start = part.last + 1;
      else if (above) start = above.last + 1;
      // An item that was indented or moved into another block begins a new list.
      else if (list && list.firstId !== id) start = list.parentId === parentId ? list.start : 1;
      // Enter at the start of the first item adds an empty one above.
      else if (list === undefined && !block.firstChild?.content.size && below) start = below.start;
      if (!part && start !== stored)
        change.setNodeAttribute(blockPosition + 1, 'start', start === 1 ? undefined : start);
      part ??= { last: 0 };
      part.last = start;
      if (list) parts.set(list, part);
    }
    if (block.childCount > 1 && block.lastChild)
      continueLists(change, block.lastChild, blockPosition + 1 + (block.firstChild?.nodeSize ?? 0), id, lists);
  });
}
