// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { recordOf } from '../../../shared/records/looseValues.ts';
import { newSticker, newTable, newText } from './newNodes.ts';

test.each([
  ['text', newText, ({ textStyle }: { textStyle?: unknown }) => textStyle],
  ['note', newSticker, ({ textStyle }: { textStyle?: unknown }) => textStyle],
  ['table', newTable, ({ table }: { table?: unknown }) => (recordOf(table).cells as unknown[])[0]],
])('enlarges a new %s on a board that is zoomed out, so that its text is readable', (_, create, lookOf) => {
  const at = (zoom: number) => create({ x: 0, y: 0 }, { zoom }).node;
  const [usual, far] = [at(1), at(0.35)];
  expect(Number(recordOf(lookOf(far.data)).fontSize) * 0.35).toBeGreaterThan(11);
  expect(Number(recordOf(far.style).width)).toBeGreaterThan(2 * Number(recordOf(usual.style).width));
});
