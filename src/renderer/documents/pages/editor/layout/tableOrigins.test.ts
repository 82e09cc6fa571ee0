// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test } from 'vitest';
import { type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { dragCutsMergedCell, type TableDrag } from './tableOrigins.ts';

const merged = (content: string, props: object) => ({ type: 'tableCell', content, props });
const TABLE = {
  type: 'table',
  content: {
    type: 'tableContent',
    rows: [
      { cells: ['Room', merged('Work', { colspan: 2 }), 'Price'] },
      { cells: [merged('Bath', { rowspan: 2 }), 'Tiles', 'white', '100'] },
      { cells: ['Tub', 'oval', '200'] },
      { cells: ['Hall', 'Floor', 'oak', '300'] },
    ],
  },
} as PagePartialBlock;

test.each<[TableDrag['orientation'], number, number, boolean]>([
  ['row', 3, 1, false],
  ['row', 3, 2, true],
  ['row', 1, 3, true],
  ['row', 0, 1, true],
  ['row', 0, 2, false],
  ['col', 2, 0, false],
  ['col', 1, 0, true],
  ['col', 0, 1, true],
  ['col', 0, 2, false],
])('a %s dragged from %i to %i cuts a merged cell: %s', (orientation, from, to, isCut) => {
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent: [TABLE] });
  const table = editor.prosemirrorState.doc.firstChild?.firstChild?.firstChild;
  expect(table && dragCutsMergedCell(table, { orientation, from, to })).toBe(isCut);
});
