import { expect, test, vi } from 'vitest';
import { projects } from '../../project/index.ts';
import { readDocuments } from './readDocuments.ts';

vi.mock('../files/libraryCalls.ts', () => ({
  fileLibraryRequest: async () => ({ items: [], categories: [], writable: true, next: null }),
}));

const BOARDS = ['house', 'office', 'teamboard_site'].map((id) => ({ id, name: id, home: false }));
const row = (id: string, more = {}) => ({
  id,
  title: id,
  boardId: 'house',
  updatedAt: '2030-01-01T00:00:00Z',
  ...more,
});

const spaceOf = (space: string) => ({ space, name: null, writable: true, boards: BOARDS, categories: [] });

test.each([
  ['0', ['sheet']],
  ['1', ['word', 'excel', 'sheet']],
])('lists the other documents if the switch for office files is "%s"', async (flag, expected) => {
  const main: Record<string, object> = {
    'office-files:list-home-docs': { files: [row('word', { kind: 'docx' })], more: false },
    'office-files:list-excel': { files: [row('excel')], more: false },
    'sheets:list': { sheets: [row('sheet')], more: false },
    'drawing-document:list-summaries': { documents: [] },
  };
  const invoke = async (channel: string) => {
    // The main process registers no handlers for these channels then.
    if (flag === '0' && channel.startsWith('office-files:')) throw new Error(`No handler for ${channel}`);
    return { success: true, ok: true, ...main[channel] };
  };
  vi.stubGlobal('tarvexbrdBridge', { invoke, on: () => () => {}, flags: { OFFICE_DESKTOP_ENABLED: flag } });
  expect((await readDocuments(spaceOf('personal'))).rows.map(({ name }) => name)).toEqual(expected);
});

test.each([
  // Nobody else could add slides to "office".
  ['personal', ['own in house', 'by others in house', 'by others in teamboard_site']],
  ['shared', ['own in house', 'by others in house', 'by others in office', 'by others in teamboard_site']],
])('lists slides by other people in the space "%s"', async (space, expected) => {
  projects.store.setState({
    projects: [
      { id: 'general', name: '', boards: [{ id: 'house', collaborationSharingMode: 'shared' }, { id: 'office' }] },
      { id: 'team', name: '', boards: [{ id: 'teamboard_site', collaborationSharingMode: 'shared' }] },
    ] as never,
  });
  const invoke = async (channel: string, { documentSpace, boardId }: Record<string, unknown>) => {
    if (channel === 'sheets:list') return { success: true, sheets: [], more: false };
    const isTeam = (documentSpace as { kind: string }).kind === 'team';
    expect(isTeam).toBe(boardId === 'teamboard_site');
    const own = [row('own in house'), row('in no project', { boardId: null })];
    const byOthers = row(`by others in ${boardId}`, { boardId: isTeam ? null : boardId });
    return { ok: true, documents: [...(isTeam ? [] : own), ...(boardId ? [byOthers] : [])] };
  };
  vi.stubGlobal('tarvexbrdBridge', { invoke, on: () => () => {}, flags: {} });
  expect((await readDocuments(spaceOf(space))).rows.map(({ name }) => name)).toEqual(expected);
});

test('requests the slides of many projects a few at a time', async () => {
  let running = 0;
  let most = 0;
  const invoke = async (channel: string, { boardId }: Record<string, unknown>) => {
    if (channel === 'sheets:list') return { success: true, sheets: [], more: false };
    running += 1;
    most = Math.max(most, running);
    await new Promise((resolve) => setTimeout(resolve));
    running -= 1;
    return { ok: true, documents: [row(`slides of ${boardId}`)] };
  };
  vi.stubGlobal('tarvexbrdBridge', { invoke, on: () => () => {}, flags: {} });
  const boards = Array.from({ length: 100 }, (_, index) => ({ id: `teamboard_${index}`, name: '', home: false }));
  expect((await readDocuments({ ...spaceOf('team'), boards })).rows).toHaveLength(100);
  expect(most).toBeLessThan(20);
});
