// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test } from 'vitest';
import { seededRandom } from '../../../../../../tests/support/seededRandom.ts';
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
  ['the rows around a deleted one', { start: ['a1 b2 c3'], mine: ['a1 c3'], theirs: ['a5 c6'], undone: ['a5 b2 c6'] }],
  [
    'the price of a row that was moved',
    { start: ['a1 b2 c3'], mine: ['b2 a1 c3'], theirs: ['b7 a1 c3'], undone: ['a1 b7 c3'] },
  ],
  ['an item that was pasted over another', { start: ['a1 b2'], mine: ['a1 x5'], theirs: ['a1 x6'], undone: ['a1 b2'] }],
])('undoes only the own change after a colleague has changed %s', (_what, { start, mine, theirs, undone }) => {
  const { content, history } = editTogether(start, mine, theirs);
  history.undo();
  expect(content()).toEqual([undone[0], undone[1] ?? '']);
  history.redo();
  expect(content()).toEqual([theirs[0], theirs[1] ?? '']);
});

test('gives no item the price of another one, whatever two people have changed', () => {
  const random = seededRandom('estimates');
  const chance = (limit: number) => Math.floor(random() * limit);
  /** The first digit of a price tells to which item it belongs. */
  const priceOf = (name: string) => `${name.charCodeAt(0) - 96}${chance(10)}`;
  const change = (rows: string[], newName: string) => {
    const place = chance(rows.length);
    const [row = ''] = rows.splice(place, 1);
    const [name = ''] = row;
    const kind = chance(4);
    if (kind === 0) rows.splice(chance(rows.length + 1), 0, row);
    if (kind === 1) rows.splice(place, 0, name + priceOf(name));
    if (kind === 2) rows.splice(place, 0, row, newName + priceOf(newName));
    return rows;
  };
  for (let round = 0; round < 60; round += 1) {
    const start = [...'abcde'].map((name) => name + priceOf(name));
    const mine = change([...start], 'f');
    const theirs = change(change([...mine], 'g'), 'h');
    const { content, history } = editTogether([start.join(' ')], [mine.join(' ')], [theirs.join(' ')]);
    history.undo();
    const what = [start, mine, theirs, content()[0]].join(' → ');
    const rows = (content()[0] ?? '').split(' ').filter(Boolean);
    for (const row of rows) expect(row.charCodeAt(0) - 96, what).toBe(Number(row[1]));
    const names = rows.map(([name]) => name);
    expect(new Set(names).size, what).toBe(names.length);
    // What the colleague has not deleted is still there, and what this user has deleted is back.
    const isDeleted = (name: string) => mine.join().includes(name) && !theirs.join().includes(name);
    expect(names, what).toEqual(expect.arrayContaining([...'abcde'].filter((name) => !isDeleted(name))));
  }
});

function editTogether(start: Content, mine: Content, theirs: Content) {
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
  return { content, history };
}
