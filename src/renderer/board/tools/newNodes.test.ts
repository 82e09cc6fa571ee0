// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import type { Point } from '../../../shared/board/model.ts';
import { createTable } from '../../../shared/board/table/tableModel.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';
import type { Placing } from '../gestures/placeGesture.ts';
import { newArrow, newShape, newSticker, newSymbol, newTable, newText, readableTable } from './newNodes.ts';

const textStyleOf = ({ textStyle }: { textStyle?: unknown }) => textStyle;
const firstCellOf = ({ table }: { table?: unknown }) => (recordOf(table).cells as unknown[])[0];

test.each([
  ['text', newText, textStyleOf],
  ['note', newSticker, textStyleOf],
  ['shape', newShape, textStyleOf],
  ['table', newTable, firstCellOf],
  ['pasted table', (_: Point, { zoom }: Placing) => ({ node: readableTable(createTable(2, 2), zoom) }), firstCellOf],
])('enlarges a new %s on a board that is zoomed out, so that its text is readable', (_, create, lookOf) => {
  const at = (zoom: number) => create({ x: 0, y: 0 }, { zoom }).node;
  const [usual, far] = [at(1), at(0.35)];
  expect(Number(recordOf(lookOf(far.data)).fontSize) * 0.35).toBeGreaterThan(11);
  expect(Number(recordOf(far.style).width)).toBeGreaterThan(2 * Number(recordOf(usual.style).width));
});

test.each([
  ['shape', newShape, 'strokeWidth'],
  ['arrow', newArrow, 'strokeWidth'],
  ['symbol', newSymbol, 'width'],
] as const)('enlarges the lines of a new %s on a board that is zoomed out', (_, create, measure) => {
  const widthAt = (zoom: number) => {
    const { data, style } = create({ x: 0, y: 0 }, { zoom }).node;
    return Number({ ...style, ...data }[measure]) * zoom;
  };
  expect(widthAt(0.1)).toBeGreaterThan(0.6 * widthAt(1));
});

test('gives a new note on a phone, which shows the same board smaller, the size that it has on a computer', () => {
  const widthAt = (zoom: number) => newSticker({ x: 0, y: 0 }, { zoom }).node.style?.width;
  const onComputer = widthAt(0.48);
  vi.stubGlobal('matchMedia', () => ({ matches: true }));
  vi.stubGlobal('innerWidth', 360);
  expect(widthAt(0.12)).toBe(onComputer);
  vi.unstubAllGlobals();
});
