// @vitest-environment jsdom
import { CellValueType, type FUniver, type ICellData, type Injector } from '@univerjs/presets';
import { expect, test, vi } from 'vitest';
import { enterEarlyText } from './earlyText.ts';

test.each<[string, ICellData, isConvertedLater: boolean]>([
  ["'007\n", { v: '007', t: CellValueType.FORCE_STRING }, false],
  // The user may continue to type in this cell.
  ["'007", { v: "'007" }, true],
  ['007', { v: '007' }, false],
])('removes the apostrophe before a number when the cell is left: %j', (text, stored, isConvertedLater) => {
  const setValue = vi.fn();
  const changeEditorDirty = vi.fn();
  const cell = { getRow: () => 0, getColumn: () => 0, getRange: () => ({}), activate() {}, setValue };
  const sheet = { getActiveRange: () => cell, getRange: () => cell, getSheet() {} };
  const workbook = { getActiveSheet: () => sheet, getWorkbook() {}, getId() {} };
  const api = { getActiveWorkbook: () => workbook, syncExecuteCommand() {} };
  const services = { onWriteCell: (...given: unknown[]) => given.at(-1), changeEditorDirty };
  enterEarlyText(api as unknown as FUniver, { get: () => services } as unknown as Injector, text);
  expect(setValue.mock.calls).toEqual([[stored]]);
  expect(changeEditorDirty.mock.calls).toEqual(isConvertedLater ? [[true]] : []);
});
