/*
 * Tests how unsaved edits are combined with newer content of the same board, given the content
 * before the edits, the edited content and that of others. One route calls `withRowEdits` on plain
 * boards, where an edit wins over a change to the same field. The other encodes a shared document,
 * opens a binding on it and calls `mergeRowEdits`, which derives from the letters of the texts
 * whether the newer text is just an earlier state of the edit, and otherwise merges both.
 */
import { expect, it } from 'vitest';
import * as Y from 'yjs';
import type { PlainRecord } from '../model.ts';
import { createTable, EMPTY_CELL } from '../table/tableModel.ts';
import { board, node } from '../testBoards.ts';
import { createCollaborationBinding } from './collaborationBinding.ts';
import { mergeRowEdits, withRowEdits } from './collaborationCommits.ts';
import { createBoardCollaborationDocument } from './documentWriting.ts';

/**
 * Null means a board without the note, so a null `base` makes it an addition of `mine`, and a null
 * `mine` makes it a deletion.
 */
type Side = PlainRecord | null;
const boardOf = (data: Side) => board({ nodes: data ? [node('note', { data })] : [] });

// In the first case, the base is moved to the arrived "wa", and the step from "wall" to "wa" is
// then reverted on the newer board, which gives "wall". Field `a` is in neither base nor edits, so
// it never enters that step and stays.
it.each<[string, base: Side, mine: Side, theirs: Side, met: Side]>([
  ['half of a word has arrived', { text: 'w' }, { text: 'wall' }, { text: 'wa' }, { text: 'wall' }],
  ['a new note has arrived without its text', null, { text: 'wall' }, { text: '' }, { text: 'wall' }],
  ['an edit has arrived, but not a deletion', { text: 'w' }, null, { text: 'wa' }, null],
  ['another field has changed there', { text: 'w' }, { text: 'wall' }, { text: 'wa', a: 1 }, { text: 'wall', a: 1 }],
  ['only the other side has changed the note', { text: 'w' }, { text: 'w' }, { text: 'wa' }, { text: 'wa' }],
  ['the note was deleted there', { text: 'w' }, { text: 'wall' }, null, null],
  [
    'the size of the text has changed there',
    { textStyle: { color: 'red', fontSize: 1 } },
    { textStyle: { color: 'blue', fontSize: 1 } },
    { textStyle: { color: 'red', fontSize: 2 } },
    { textStyle: { color: 'blue', fontSize: 2 } },
  ],
])('applies unsaved edits to newer content when %s', (_name, base, mine, theirs, met) => {
  expect(withRowEdits(boardOf(theirs), { base: boardOf(base), mine: boardOf(mine) })).toEqual(boardOf(met));
});

// "red sofa" lacks the letters of " of oak", so both texts are merged. "wall" contains "wa", which
// therefore counts as arrived and is replaced. A deleted text stays if others have changed it
// since the base.
it.each<[string, base: string, mine: string | null, theirs: string, merged: string]>([
  ['somebody has written in the same text', 'sofa', 'red sofa', 'sofa of oak', 'red sofa of oak'],
  ['half of a word has arrived', 'w', 'wall', 'wa', 'wall'],
  ['somebody has written in a deleted text', 'sofa', null, 'sofa of oak', 'sofa of oak'],
])('adds unsaved edits to a board that was shared meanwhile when %s', (_name, base, mine, theirs, merged) => {
  const written = (textHtml: string | null) => boardOf(textHtml === null ? null : { textHtml });
  const documentId = `board_collab_${crypto.randomUUID()}`;
  const document = createBoardCollaborationDocument({ boardId: 'house', documentId, content: written(theirs) });
  const binding = createCollaborationBinding({ boardId: 'house', state: Y.encodeStateAsUpdate(document) });
  mergeRowEdits(binding, { base: written(base), mine: written(mine) });
  // `writeContent` stores the merged content as the snapshot, so this compares the result of the
  // merge without reading the document again.
  expect(binding.snapshot).toEqual(written(merged));
});

// The style shows why unedited fields are skipped: `hasWritten` accepts any style of an existing
// node, so the base would become blue and the old red would count as an edit.
it.each([
  ['table', { rows: [['sofa']] }, { rows: [['oak sofa']] }],
  ['textStyle', { color: 'red' }, { color: 'blue' }],
  ['textHtml', 'old sofa', 'sofa'],
])('keeps the newer %s of others if only other fields of the node have unsaved edits', (key, old, newer) => {
  const written = (data: PlainRecord) => board({ nodes: [node('note', { data })] });
  const documentId = `board_collab_${crypto.randomUUID()}`;
  const document = createBoardCollaborationDocument({
    boardId: 'house',
    documentId,
    content: written({ [key]: newer }),
  });
  const binding = createCollaborationBinding({ boardId: 'house', state: Y.encodeStateAsUpdate(document) });
  mergeRowEdits(binding, { base: written({ [key]: old }), mine: written({ [key]: old, label: 'mine' }) });
  expect(binding.snapshot).toEqual(written({ [key]: newer, label: 'mine' }));
});

// Texts fill rows of two cells. "1200" contains the letters of "120", but this window left that
// cell unchanged, so the differing value must come from others and is kept.
it.each<[string, base: string[], mine: string[], theirs: string[], merged: string[]]>([
  ['others have written in another cell', ['sofa', 'oak'], ['red sofa', 'oak'], ['sofa', 'ash'], ['red sofa', 'ash']],
  ['others have corrected another cell', ['sofa', '1200'], ['red sofa', '1200'], ['sofa', '120'], ['red sofa', '120']],
  ['half of a word has arrived', ['w', ''], ['wall', ''], ['wa', ''], ['wall', '']],
  [
    'half of a word has arrived, but not a new row above it',
    ['sofa', 'oak', 'w', 'red'],
    ['sofa', 'oak', '', '', 'wall', 'red'],
    ['sofa', 'oak', 'wa', 'red'],
    ['sofa', 'oak', '', '', 'wall', 'red'],
  ],
  [
    'half of a word has arrived, but not the removal of a row',
    ['sofa', 'oak', 'w', 'red'],
    ['wall', 'red'],
    ['sofa', 'oak', 'wa', 'red'],
    ['wall', 'red'],
  ],
])('adds unsaved cells to a board that was shared meanwhile when %s', (_name, base, mine, theirs, merged) => {
  const written = (texts: string[]) =>
    boardOf({ table: { ...createTable(texts.length / 2, 2), cells: texts.map((text) => ({ ...EMPTY_CELL, text })) } });
  const documentId = `board_collab_${crypto.randomUUID()}`;
  const document = createBoardCollaborationDocument({ boardId: 'house', documentId, content: written(theirs) });
  const binding = createCollaborationBinding({ boardId: 'house', state: Y.encodeStateAsUpdate(document) });
  mergeRowEdits(binding, { base: written(base), mine: written(mine) });
  expect(binding.snapshot).toEqual(written(merged));
});

// `notes` is missing from base and edits, so it survives, while `title` goes from "wa" to "wall".
it('also applies unsaved edits of the planning and global references when half of them have arrived', () => {
  const mine = board({ planning: { title: 'wall' }, globalReferences: ['oak', 'ash'] });
  const theirs = board({ planning: { title: 'wa', notes: 'theirs' }, globalReferences: ['oak'] });
  expect(withRowEdits(theirs, { base: board(), mine })).toEqual({
    ...mine,
    planning: { title: 'wall', notes: 'theirs' },
  });
});

// With the base, `floor` counts as deleted and `painting` as changed only by others, so 5 stays.
// Without it, `floor` is kept and the own 1 wins.
it.each([
  ['keeps the tasks of others', true, { demolition: 3, painting: 5, tiles: 1, lamps: 1 }],
  // Without the content before the edits, a missing task may be new on the other side.
  ['loses no task if the base is unknown', false, { demolition: 3, painting: 1, floor: 1, tiles: 1, lamps: 1 }],
])('%s when unsaved edits of the schedule are applied', (_name, isBaseKnown, expected) => {
  const planned = (days: Record<string, number>) =>
    board({ planning: { ganttTasks: Object.entries(days).map(([id, duration]) => ({ id, duration })) } });
  const base = isBaseKnown ? planned({ demolition: 1, painting: 1, floor: 1 }) : null;
  const mine = planned({ demolition: 3, painting: 1, tiles: 1 });
  const theirs = planned({ demolition: 2, painting: 5, floor: 1, lamps: 1 });
  const { ganttTasks } = withRowEdits(theirs, { base, mine }).planning;
  const days = (ganttTasks as { id: string; duration: number }[]).map(({ id, duration }) => [id, duration]);
  // Comparing as an object leaves the order of the tasks unchecked.
  expect(Object.fromEntries(days)).toEqual(expected);
});
