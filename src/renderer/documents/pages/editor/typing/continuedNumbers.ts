/**
 * Continues the numbers of a list when it is split or loses its first item. Only the first item stores where the numbers
 * start, so the next clause of a contract would become number 1.
 */
import { createExtension } from '@blocknote/core';
import type { Node } from 'prosemirror-model';
import { Plugin, type Transaction } from 'prosemirror-state';
import { isForeign, isNewEdit } from '../foreignText.ts';
import { isTextEdit } from './isTextEdit.ts';

/** The list of an item before the change. */
interface List {
  start: number;
  /** The block that contains the list, or null if it isn't indented. */
  parentId: string | null;
  firstId: string;
}

export const continuedNumbers = createExtension(() => ({
  key: 'continuedNumbers',
  prosemirrorPlugins: [
    new Plugin({
      appendTransaction(transactions, before, after) {
        const isOwnEdit = transactions.some(isNewEdit) && !transactions.some(isForeign);
        if (!isOwnEdit || isTextEdit(before.doc, after.doc)) return null;
        const lists = new Map<string, List>();
        if (before.doc.firstChild) readLists(before.doc.firstChild, null, lists);
        const change = after.tr;
        if (lists.size > 0 && after.doc.firstChild) continueLists(change, after.doc.firstChild, 0, null, lists);
        return change.docChanged ? change : null;
      },
    }),
  ],
}));

const isNumbered = (block: Node) => block.firstChild?.type.name === 'numberedListItem';

function readLists(group: Node, parentId: string | null, lists: Map<string, List>): void {
  let list: List | null = null;
  for (const block of group.children) {
    const { id } = block.attrs;
    if (!isNumbered(block)) list = null;
    else {
      list ??= { start: block.firstChild?.attrs.start || 1, parentId, firstId: id };
      lists.set(id, list);
    }
    if (block.childCount > 1 && block.lastChild) readLists(block.lastChild, id, lists);
  }
}

function continueLists(
  change: Transaction,
  group: Node,
  position: number,
  parentId: string | null,
  lists: ReadonlyMap<string, List>,
): void {
  /** The latest number of each part of the former lists. */
  const parts = new Map<List, { last: number }>();
  let part: { last: number } | null = null;
  group.forEach((block, offset) => {
    const { id } = block.attrs;
    const blockPosition = position + 1 + offset;
    const list = lists.get(id);
    if (!isNumbered(block)) part = null;
    else {
      const stored = block.firstChild?.attrs.start || 1;
      let start = part ? part.last + 1 : stored;
      const above = list && parts.get(list);
      if (!part && list && (above || list.firstId !== id)) {
        // An item that was indented or moved into another block begins a new list.
        start = list.parentId !== parentId ? 1 : above ? above.last + 1 : list.start;
        if (start !== stored) change.setNodeAttribute(blockPosition + 1, 'start', start === 1 ? undefined : start);
      }
      part ??= { last: 0 };
      part.last = start;
      if (list) parts.set(list, part);
    }
    if (block.childCount > 1 && block.lastChild)
      continueLists(change, block.lastChild, blockPosition + 1 + (block.firstChild?.nodeSize ?? 0), id, lists);
  });
}
