// @vitest-environment jsdom
import type { FUniver } from '@univerjs/presets';
import { expect, test, vi } from 'vitest';
import type { WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';
import { cellKey, createNewerVersion } from './newerVersion.ts';

type Row = (string | number | null)[];
const toCells = (rows: Row[]) =>
  Object.fromEntries(
    rows.map((row, index) => [index, Object.fromEntries(row.map((v, column) => [column, v === null ? null : { v }]))]),
  );

const HEADER: Row = ['Item', 'Quantity', 'Price'];
const CHAIR: Row = ['Chair', 4, 45_000];
const LAMP: Row = ['Lamp', 2, 45_000];
const OLD = [HEADER, CHAIR, LAMP];

test.each<[string, Row[], { row: number; column?: number; f?: string }, boolean]>([
  ['another cell of the row has changed', [HEADER, CHAIR, ['Lamp', 3, 45_000]], { row: 2 }, true],
  ['a row was added below', [...OLD, ['Desk', 1, 90_000]], { row: 2 }, true],
  ['a row was added below, and a formula can refer to it', [...OLD, ['Desk', 1, 90_000]], { row: 2, f: '=C9' }, false],
  ['the price itself has changed', [HEADER, CHAIR, ['Lamp', 2, 50_000]], { row: 2 }, false],
  ['a row was inserted above', [HEADER, LAMP, CHAIR, LAMP], { row: 1 }, false],
  ['a row was inserted above an empty one', [HEADER, CHAIR, CHAIR, LAMP], { row: 3 }, false],
  ['a column was inserted', OLD.map(([first = null, ...others]) => [first, null, ...others]), { row: 4 }, false],
])('a typed price belongs to the same cell if %s: %s', (_change, rows, { row, column = 2, f }, isSame) => {
  const cell = f ? { f } : { v: 1 };
  expect(cellKey(toCells(rows), row, column, cell) === cellKey(toCells(OLD), row, column, cell)).toBe(isSame);
});

test('shows the latest version if it arrives right after the cell was closed', async () => {
  const [shown, listeners]: [string[], Record<string, () => void>] = [[], {}];
  const version = (id: string): WorkbookSnapshot => ({ id, sheetOrder: [], sheets: {} });
  let isCellEditing = true;
  const api = {
    Event: { CommandExecuted: 'executed', SheetEditEnded: 'ended' },
    addEvent: (name: string, listener: () => void) => Object.assign(listeners, { [name]: listener }),
    getActiveWorkbook: () => ({ isCellEditing: () => isCellEditing }),
  };
  const newerVersion = createNewerVersion(api as unknown as FUniver, {
    container: document.body,
    snapshot: () => version('first'),
    replace: ({ id }) => shown.push(String(id)),
    isEditable: () => true,
    onNotEntered: vi.fn(),
  });
  const show = (workbook: WorkbookSnapshot) => {
    if (!newerVersion.waitForTyping(workbook)) shown.push(String(workbook.id));
  };
  show(version('second'));
  isCellEditing = false;
  listeners.ended?.();
  show(version('third'));
  await vi.waitFor(() => expect(newerVersion.isWaiting()).toBe(false));
  expect(shown).toEqual(['third']);
});
