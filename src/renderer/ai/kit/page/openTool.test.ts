// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { HistoryEntry } from '../../../../shared/history/historyEntry.ts';
import type { AiTool } from '../../tools/registry.ts';
import { editShownEntry } from './openTool.ts';
import { changeToolState, readToolState, type ToolState } from './toolState.ts';

const entry = { id: 'entry', options: { size: 1 } } as unknown as HistoryEntry;
const other = { ...entry, id: 'other' };

test.each<[string, Partial<ToolState>, object]>([
  ['replaces the settings by those of the result', {}, { old: true }],
  ['keeps settings that were changed while the result was loading', { settings: { wishes: 'new' } }, { wishes: 'new' }],
  ['ignores a result that is no longer shown', { shown: { kind: 'entry', entry: other } }, { wishes: '' }],
])('%s', async (id, changes, expected) => {
  const tool = { id, restore: () => ({ old: true }) } as unknown as AiTool;
  changeToolState(id, { settings: { wishes: '' }, shown: { kind: 'entry', entry } });
  const edited = editShownEntry(tool, entry);
  changeToolState(id, changes);
  await edited;
  expect(readToolState(id).settings).toEqual(expected);
});
