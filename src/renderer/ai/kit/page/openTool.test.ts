// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { HistoryEntry } from '../../../../shared/history/historyEntry.ts';
import type { AiTool } from '../../tools/registry.ts';
import { editShownEntry, openTool, switchTool } from './openTool.ts';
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

const photo = { assetId: 'photo', name: '', boardId: 'board', nodeId: 'photo' };
const ownFile = { ...photo, boardId: null, nodeId: null };
const hall = { ...photo, boardId: 'other', nodeId: 'hall' };

// Otherwise, the photo of one client would be added to the board of another.
test.each<[string, Partial<ToolState>, ToolState['source']]>([
  ['keeps the photo for its own project', { boardId: 'board' }, photo],
  ['removes the photo of another project', { boardId: 'other' }, null],
  ['removes the photo of another project with new settings', { boardId: 'other', settings: { wishes: '' } }, null],
  ['keeps the photo if no project is given', {}, photo],
])('%s', (id, changes, expected) => {
  changeToolState(id, { source: photo, boardId: 'board' });
  openTool(id, changes);
  expect(readToolState(id)).toMatchObject({ source: expected, boardId: changes.boardId ?? 'board' });
});

// Otherwise, the result for one client would be added to the board of another.
test.each<[string, Partial<ToolState>, Partial<ToolState>, object]>([
  ['without a photo', {}, {}, { source: null, boardId: 'other' }],
  ['with a photo from this computer', { source: ownFile }, {}, { source: ownFile, boardId: 'other' }],
  ['with a photo of its own project', { source: photo }, {}, { source: photo, boardId: 'board' }],
  ['with an older photo', { source: photo }, { source: hall }, { source: hall, boardId: 'other', settings: {} }],
])('switches to a tool %s', (id, state, { source = null }, expected) => {
  changeToolState(id, { boardId: 'board', settings: { wishes: 'oak' }, ...state });
  switchTool(id, { source, boardId: 'other' });
  expect(readToolState(id)).toMatchObject(expected);
});
