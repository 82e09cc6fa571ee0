/**
 * Keeps text out of rows of images, where each line would become a column. The editor allows every block there, for example
 * when a line is moved with the keyboard or dropped beside an image.
 */
import { createExtension } from '@blocknote/core';
import type { Node } from 'prosemirror-model';
import { Plugin, type Transaction } from 'prosemirror-state';
import { StepMap } from 'prosemirror-transform';
import { isOwnBlockEdit } from '../typing/continuedNumbers.ts';

export const imagesInRows = createExtension(() => ({
  key: 'imagesInRows',
  prosemirrorPlugins: [
    new Plugin({
      appendTransaction(transactions, before, after) {
        if (!isOwnBlockEdit(transactions, before, after)) return null;
        const rows = blocksOf(after.doc).filter(isRow);
        if (rows.length === 0) return null;
        const former = new Map(blocksOf(before.doc).map((block) => [block.node.attrs.id, block]));
        const change = after.tr;
        // Start with the last row, so that the positions of the others stay valid.
        for (const row of rows.toReversed()) moveTextOut(change, row, former);
        return change.docChanged ? change : null;
      },
    }),
  ],
}));

interface PlacedBlock {
  node: Node;
  position: number;
  isInRow: boolean;
}

const isRow = ({ node }: PlacedBlock) => node.type.name === 'imageRow';
const isImage = ({ firstChild }: Node) => firstChild?.type.name === 'image';

function blocksOf(doc: Node): PlacedBlock[] {
  const blocks: PlacedBlock[] = [];
  doc.descendants((node, position, parent) => {
    if (node.type.isInGroup('bnBlock')) blocks.push({ node, position, isInRow: parent?.type.name === 'imageRow' });
    return !node.type.isInGroup('blockContent');
  });
  return blocks;
}

/**
 * Moves the blocks that this edit has added to the row out of it, unless all of them are images. Lines from above the row
 * continue below it, and those from below continue above it. Otherwise, the keyboard could not move them past the row.
 */
function moveTextOut(change: Transaction, row: PlacedBlock, former: ReadonlyMap<string, PlacedBlock>): void {
  const isAdded = (block: Node) => {
    const known = former.get(block.attrs.id);
    return !known?.isInRow || known.node.firstChild?.type !== block.firstChild?.type;
  };
  const { children } = row.node;
  const first = children.findIndex(isAdded);
  const added = children.slice(first, children.findLastIndex(isAdded) + 1);
  if (first < 0 || added.every(isImage)) return;
  const sizeOf = (blocks: readonly Node[]) => blocks.reduce((size, { nodeSize }) => size + nodeSize, 0);
  const start = row.position + 1 + sizeOf(children.slice(0, first));
  const end = start + sizeOf(added);
  const formerRow = former.get(row.node.attrs.id);
  const formerPlace = former.get(added[0]?.attrs.id)?.position ?? 0;
  const isFromBelow = formerRow !== undefined && formerPlace >= formerRow.position + formerRow.node.nodeSize;
  const { selection } = change;
  const rowEnd = row.position + row.node.nodeSize;
  let place = row.position;
  // A row can't be empty.
  if (added.length === children.length) change.replaceWith(place, rowEnd, added);
  else {
    change.delete(start, end);
    if (!isFromBelow) place = rowEnd - sizeOf(added);
    change.insert(place, added);
  }
  if (selection.from < start || selection.to > end) return;
  change.setSelection(
    selection
      .getBookmark()
      .map(StepMap.offset(place - start))
      .resolve(change.doc),
  );
}
