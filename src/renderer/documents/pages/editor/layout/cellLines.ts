/**
 * Merging cells leaves one paragraph for each of their texts in the merged cell. A stored cell has only one, and the
 * editor would join texts of different styles without a line break: 12,000 and 15,000 became 12,00015,000.
 */
import { createExtension } from '@blocknote/core';
import { Plugin, type Transaction } from 'prosemirror-state';
import { isForeign } from '../showBlocks.ts';
import { changedTables } from './followTables.ts';
import type { PlacedTable } from './tableOrigins.ts';

export const cellLines = createExtension(() => ({
  key: 'cellLines',
  prosemirrorPlugins: [
    new Plugin({
      appendTransaction(transactions, before, after) {
        if (!transactions.some(({ docChanged }) => docChanged) || transactions.some(isForeign)) return null;
        const change = after.tr;
        // Start with the last table, so that the positions of the others stay valid.
        for (const table of changedTables(after.doc, before.doc).toReversed()) joinParagraphs(change, table);
        return change.docChanged ? change : null;
      },
    }),
  ],
}));

function joinParagraphs(change: Transaction, { node: table, position }: PlacedTable): void {
  const boundaries: number[] = [];
  table.descendants((node, offset, _parent, index) => {
    if (node.type.name === 'tableParagraph' && index > 0) boundaries.push(position + 1 + offset);
    return !node.isTextblock;
  });
  const { hardBreak } = table.type.schema.nodes;
  if (!hardBreak) return;
  for (const boundary of boundaries.toReversed()) change.join(boundary).insert(boundary - 1, hardBreak.create());
}
