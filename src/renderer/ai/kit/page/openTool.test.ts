// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import type { HistoryEntry } from '../../../../shared/history/historyEntry.ts';
import { type AiTool, registerAiTools } from '../../tools/registry.ts';
import { continueInTool, editShownEntry, openTool, switchTool } from './openTool.ts';
import { changeToolState, openToolState, readToolState, type ToolState } from './toolState.ts';

const drafts: Readonly<Record<string, unknown>> = {
  opened: { source: { assetId: 'texture', madeFrom: { tool: 'extract', source: { assetId: 'photo' } } } },
  switched: { source: { assetId: 'photo', boardId: 'board', nodeId: 'photo' } },
};
vi.mock('../../../platform/drafts/drafts.ts', () => ({
  createDrafts: () => ({ of: (id: string) => ({ read: async () => drafts[id] ?? null }) }),
}));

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
test.each<[string, Partial<ToolState>, string]>([
  ['a tool without a photo', {}, 'other'],
  ['a tool with a photo from this computer', { source: { ...photo, boardId: null, nodeId: null } }, 'other'],
  ['a tool with a photo of its own project', { source: photo }, 'board'],
  ['a tool with a room of its own project', {}, 'board'],
])('chooses the project when the user switches to %s', async (id, state, expected) => {
  registerAiTools([{ id: 'a tool with a room of its own project', hasOwnDraft: true } as unknown as AiTool]);
  changeToolState(id, { boardId: 'board', ...state });
  await switchTool(id, 'other');
  expect(readToolState(id)).toMatchObject({ ...state, boardId: expected });
});

const texture = {
  assetId: 'texture',
  name: '',
  boardId: 'board',
  nodeId: null,
  madeFrom: { tool: 'extract', source: photo },
};
const tiles = { ...texture, assetId: 'tiles', madeFrom: { tool: 'tiles', source: texture } };
const region = { region: 'the floor' };

// Otherwise, the user would lose the photo with its selected part, or arrange the photo of the whole room as tiles.
test.each<[string, ToolState['source'], string, ToolState['source'], ToolState['source']]>([
  ['carries the texture over', texture, 'tiles', null, texture],
  ['replaces an older texture', texture, 'tiles', { ...texture, assetId: 'older' }, texture],
  ['goes back to the photo of a texture', texture, 'extract', photo, photo],
  ['goes back to the photo of tiles', tiles, 'extract', photo, photo],
  ['goes back to the photo after another one was opened', texture, 'extract', { ...photo, nodeId: 'other' }, photo],
  ['returns from the photo to its texture', photo, 'tiles', texture, texture],
  ['keeps the photo if the current page has none', null, 'extract', photo, photo],
])('%s', async (_, shown, id, source, expected) => {
  registerAiTools([{ id: 'extract', pictureSettings: ['region'] } as unknown as AiTool]);
  changeToolState(id, { source: photo, settings: region, shown: { kind: 'entry', entry } });
  openToolState(id, { source });
  await continueInTool(id, shown, 'board');
  expect(readToolState(id)).toMatchObject({ source: expected, settings: region, shown: null, boardId: 'board' });
});

test('keeps the photo of a page for its own project after a restart', async () => {
  await switchTool('switched', 'other');
  expect(readToolState('switched')).toMatchObject({ source: { assetId: 'photo' }, boardId: 'board' });
});

test('keeps the texture of a page that is opened from its photo after a restart', async () => {
  await continueInTool('opened', { ...photo, boardId: null, nodeId: null }, 'board');
  expect(readToolState('opened').source).toMatchObject({ assetId: 'texture' });
});
