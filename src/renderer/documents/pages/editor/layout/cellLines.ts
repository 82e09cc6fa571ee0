/**
 * Merging cells leaves one paragraph for each of their texts in the merged cell. A stored cell has only one, and the
 * editor would join texts of different styles without a line break: 12,000 and 15,000 became 12,00015,000.
 */
import { createExtension } from '@blocknote/core';
import { Plugin } from 'prosemirror-state';
import { changedTables } from './followTables.ts';

export const cellLines = createExtension(() => ({
  key: 'cellLines',
  prosemirrorPlugins: [
    new Plugin({
      appendTransaction(transactions, before, after) {
        const boundaries: number[] = [];
        for (const { node: table, position } of changedTables(transactions, before, after))
          table.descendants((node, offset, _parent, index) => {
            if (node.type.name === 'tableParagraph' && index > 0) boundaries.push(position + 1 + offset);
            return !node.isTextblock;
          });
        const { hardBreak } = after.schema.nodes;
        const change = after.tr;
        // Start with the last one, so that the positions of the others stay valid.
        for (const boundary of boundaries.toReversed())
          if (hardBreak) change.join(boundary).insert(boundary - 1, hardBreak.create());
        return change.docChanged ? change : null;
      },
    }),
  ],
}));
