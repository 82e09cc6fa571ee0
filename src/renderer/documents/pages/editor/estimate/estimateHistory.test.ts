// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test } from 'vitest';
import type { PageBlock } from '../../../../../shared/pages/pageBlocks.ts';
import {
  createEstimateData,
  normalizeEstimateData,
  PAGE_ESTIMATE_TYPE,
  serializeEstimateData,
} from '../../../../../shared/pages/pageEstimateContract.ts';
import { recordOf } from '../../../../../shared/records/looseValues.ts';
import { keepForeignText } from '../foreignText.ts';
import { type PageEditorCore, pageSchema } from '../pageSchema.tsx';
import { showBlocks } from '../showBlocks.ts';
import { createEstimateHistory } from './estimateHistory.ts';

/** Prices by the names of the items, and the notes. */
type Content = readonly [items: string, notes?: string];

const blocksOf = ([items, notes = '']: Content) => {
  const rows = items.split(' ').filter(Boolean);
  const data = {
    ...createEstimateData(),
    notes,
    items: rows.map((row) => ({ d: row[0], q: '', u: '', p: row.slice(1) })),
  };
  return [{ id: 'estimate', type: PAGE_ESTIMATE_TYPE, props: { design: 'green', data: serializeEstimateData(data) } }];
};

test.each<[string, { start: Content; mine: Content; theirs: Content; undone: Content }]>([
  ['another price', { start: ['a1 b2'], mine: ['a5 b2'], theirs: ['a5 b7'], undone: ['a1 b7'] }],
  ['the notes', { start: ['a1 b2'], mine: ['a5 b2'], theirs: ['a5 b2', 'Hi'], undone: ['a1 b2', 'Hi'] }],
  ['the same price', { start: ['a1 b2'], mine: ['a5 b2'], theirs: ['a6 b2'], undone: ['a6 b2'] }],
  ['the name of the item', { start: ['a1 b2'], mine: ['a5 b2'], theirs: ['x5 b2'], undone: ['x5 b2'] }],
  ['rows above it', { start: ['a1 b2'], mine: ['a1 b5'], theirs: ['c3 d4 a1 b5'], undone: ['c3 d4 a1 b2'] }],
  ['rows around it', { start: ['a1 b2 c3'], mine: ['a1 b5 c3'], theirs: ['b5 c3 d4'], undone: ['b2 c3 d4'] }],
  ['a row below a new one', { start: ['a1'], mine: ['a1 b2'], theirs: ['a1 b2 c3'], undone: ['a1 c3'] }],
  [
    'a row while one was deleted',
    { start: ['a1 b2 c3'], mine: ['a1 c3'], theirs: ['d4 a1 c3'], undone: ['d4 a1 b2 c3'] },
  ],
])('undoes only the own change after a colleague has changed %s', (_what, { start, mine, theirs, undone }) => {
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    extensions: [keepForeignText()],
    initialContent: blocksOf(start) as never,
  }) as unknown as PageEditorCore;
  editor.mount(document.body.appendChild(document.createElement('div')));
  const content = () => {
    const { items, notes } = normalizeEstimateData(recordOf(editor.document[0]?.props).data);
    return [items.map(({ d, p }) => d + p).join(' '), notes];
  };
  const history = createEstimateHistory(editor, 'estimate');
  history.write({ data: blocksOf(mine)[0]?.props.data ?? '' }, null);
  showBlocks(editor, blocksOf(theirs) as PageBlock[]);
  history.undo();
  expect(content()).toEqual([undone[0], undone[1] ?? '']);
  history.redo();
  expect(content()).toEqual([theirs[0], theirs[1] ?? '']);
});
