// @vitest-environment jsdom
import { SetRangeValuesCommand } from '@univerjs/preset-sheets-core';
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
  const editor = openEditor();
  editor.show(version('second'));
  editor.close();
  editor.show(version('third'));
  await vi.waitFor(() => expect(editor.newerVersion.isWaiting()).toBe(false));
  expect(editor.shown.map(({ id }) => id)).toEqual(['third']);
});

test.each([
  ['enters', LAMP, 1],
  ["doesn't enter", ['Lamp', 3, 45_000], 0],
])('%s cells that were filled at once if the newer version has the row %s', async (_result, lamp, count) => {
  const editor = openEditor(version('first', OLD));
  editor.show(version('second', [HEADER, CHAIR, lamp]));
  const value = { 1: { 1: { v: 7 } }, 2: { 1: { v: 7 } } };
  editor.execute({ id: SetRangeValuesCommand.id, params: { subUnitId: 'tab', value } });
  editor.close();
  await vi.waitFor(() => expect(editor.shown).toHaveLength(1));
  const entered = [SetRangeValuesCommand.id, { subUnitId: 'tab', value }];
  expect(editor.syncExecuteCommand.mock.calls).toEqual(Array(count).fill(entered));
  expect(editor.onNotEntered.mock.calls).toEqual(Array(1 - count).fill(['7', 'changed']));
});

test('reports a text that was typed into an empty tab if the newer version lacks the tab', async () => {
  const editor = openEditor();
  editor.show({ ...version('second'), sheets: {} });
  editor.execute({ id: SetRangeValuesCommand.id, params: { subUnitId: 'tab', value: { 1: { 1: { v: 'Lamp' } } } } });
  editor.close();
  await vi.waitFor(() => expect(editor.shown).toHaveLength(1));
  expect(editor.onNotEntered.mock.calls).toEqual([['Lamp', 'changed']]);
});

const version = (id: string, rows: Row[] = []): WorkbookSnapshot => ({
  id,
  sheetOrder: ['tab'],
  sheets: { tab: { name: 'Costs', cellData: toCells(rows) } },
});

/** Opens an editor with a cell in which the user is typing. */
function openEditor(first = version('first')) {
  const [shown, listeners]: [WorkbookSnapshot[], Record<string, (command?: object) => void>] = [[], {}];
  const [syncExecuteCommand, onNotEntered] = [vi.fn(), vi.fn()];
  let isCellEditing = true;
  const api = {
    Event: { CommandExecuted: 'executed', SheetEditEnded: 'ended' },
    addEvent: (name: string, listener: () => void) => Object.assign(listeners, { [name]: listener }),
    getActiveWorkbook: () => ({ isCellEditing: () => isCellEditing }),
    syncExecuteCommand,
  };
  const newerVersion = createNewerVersion(api as unknown as FUniver, {
    container: document.body,
    snapshot: () => shown.at(-1) ?? first,
    replace: (workbook) => shown.push(workbook),
    isEditable: () => true,
    onNotEntered,
  });
  return {
    newerVersion,
    shown,
    syncExecuteCommand,
    onNotEntered,
    execute: (command: object) => listeners.executed?.(command),
    show(workbook: WorkbookSnapshot) {
      if (!newerVersion.waitForTyping(workbook)) shown.push(workbook);
    },
    close() {
      isCellEditing = false;
      listeners.ended?.();
    },
  };
}
