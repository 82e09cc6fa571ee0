/**
 * Shows the version of another user in an open editor. Only the words and blocks that differ are replaced: the scroll
 * position stays, and the user can still undo own edits of the same paragraph.
 */
import { blockToNode } from '@blocknote/core';
import { Fragment, type Node } from 'prosemirror-model';
import type { Transaction } from 'prosemirror-state';
import { ReplaceStep } from 'prosemirror-transform';
import { changesOf } from '../../../../shared/board/text/mergeTexts.ts';
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import { PAGE_ESTIMATE_TYPE } from '../../../../shared/pages/pageEstimateContract.ts';
import { markAsForeign } from './foreignText.ts';
import type { PageEditorCore } from './pageSchema.tsx';
import { toEditorBlocks } from './unsupported/unsupportedBlocks.ts';

export function showBlocks(editor: PageEditorCore, content: readonly PageBlock[]): void {
  const blocks = toEditorBlocks(content.length > 0 ? content : [{ type: 'paragraph' }]);
  editor.transact((change) => {
    const shown = change.doc.firstChild;
    if (!shown) return;
    const nodes = blocks.map((block) => blockToNode(block, editor.pmSchema));
    replaceBlocks(change, 0, shown.copy(Fragment.from(nodes)));
    markAsForeign(change);
  });
}

/** Replaces the blocks in the group at this position. Blocks that are in both versions are updated in place. */
function replaceBlocks(change: Transaction, groupPosition: number, next: Node): void {
  const shown = change.doc.nodeAt(groupPosition)?.children ?? [];
  const places = new Map(shown.map((node, index) => [node.attrs.id, index]));
  let position = groupPosition + 1;
  let index = 0;
  const removeUntil = (end: number) => {
    const size = shown.slice(index, end).reduce((sum, { nodeSize }) => sum + nodeSize, 0);
    if (size) change.delete(position, position + size);
    index = end;
  };
  for (const node of next.children) {
    const place = places.get(node.attrs.id) ?? -1;
    if (place < index) change.insert(position, node);
    else {
      removeUntil(place);
      updateBlock(change, position, node);
      index += 1;
    }
    position += node.nodeSize;
  }
  removeUntil(shown.length);
}

function updateBlock(change: Transaction, position: number, next: Node): void {
  const shownBlock = () => change.doc.nodeAt(position) as Node;
  const [text, group] = shownBlock().children;
  const [nextText, nextGroup] = next.children;
  if (text?.isTextblock && nextText?.isTextblock && !text.eq(nextText)) {
    if (!text.sameMarkup(nextText)) change.setNodeMarkup(position + 1, nextText.type, nextText.attrs);
    replaceWords(change, position + 2, text, nextText);
  }
  // Replacing an estimate would remove its undo steps.
  if (text?.type.name === PAGE_ESTIMATE_TYPE && text.type === nextText?.type) {
    for (const [name, value] of Object.entries(nextText.attrs)) {
      if (value !== text.attrs[name]) change.setNodeAttribute(position + 1, name, value);
    }
  }
  if (group && nextGroup) replaceBlocks(change, position + 1 + (shownBlock().firstChild?.nodeSize ?? 0), nextGroup);
  replaceDifference(change, position, shownBlock(), next);
}

function replaceWords(change: Transaction, position: number, text: Node, next: Node): void {
  // Each image in the text counts as one letter, like its position.
  const lettersOf = (node: Node) => node.textBetween(0, node.content.size, null, '\ufffc');
  let shift = 0;
  for (const { start, end, text: words } of changesOf(lettersOf(text), lettersOf(next))) {
    const from = start + shift;
    change.replaceWith(position + from, position + end + shift, next.content.cut(from, from + words.length));
    shift += words.length - (end - start);
  }
}

/** Replaces what is left, for example formats, table cells and images. */
function replaceDifference(change: Transaction, position: number, shown: Node, next: Node): void {
  const start = shown.content.findDiffStart(next.content);
  const ends = shown.content.findDiffEnd(next.content);
  if (start === null || !ends) return;
  // If a letter is added beside an identical one, both comparisons count it.
  const overlap = Math.max(0, start - Math.min(ends.a, ends.b));
  const [from, to] = [position + 1 + start, position + 1 + ends.a + overlap];
  const step = new ReplaceStep(from, to, next.slice(start, ends.b + overlap));
  if (change.maybeStep(step).failed) change.replaceWith(position, position + shown.nodeSize, next);
}
