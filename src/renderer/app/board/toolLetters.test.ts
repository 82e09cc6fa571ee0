// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { TOOL_LOOKS } from '../../documents/slides/tools/toolList.ts';
import { BOARD_FEATURES } from './boardFeatures.ts';

test('a letter chooses the same kind of tool on boards and in slides', () => {
  // Tools without a shortcut share the key undefined, which the check of key below keeps out.
  const onBoards = new Map(
    BOARD_FEATURES.flatMap(({ tools = [] }) => tools).map(({ id, shortcut }) => [shortcut, id] as const),
  );
  // Letters that only one side uses are left out, so they can change freely.
  const shared = Object.entries(TOOL_LOOKS).flatMap(([id, { key }]) =>
    key && onBoards.has(key) ? `${key}: ${onBoards.get(key)}, ${id}` : [],
  );
  // Sorting makes the order of features irrelevant. A new shared letter fails here until its pair
  // is added.
  expect(shared.sort()).toEqual([
    'B: table, table',
    'C: comment, callout',
    'H: hand, hand',
    'I: picture, picture',
    'L: connect, line',
    'P: pen, pen',
    'R: shape, rect',
    'S: sticker, bubble',
    'T: text, text',
    'V: select, select',
    'Y: symbol, figure',
  ]);
});
