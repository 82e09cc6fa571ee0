import { expect, test, vi } from 'vitest';
import { readDocuments } from './readDocuments.ts';

vi.mock('../files/libraryCalls.ts', () => ({
  fileLibraryRequest: async () => ({ items: [], categories: [], writable: true, next: null }),
}));

const BOARDS = ['house', 'office'].map((id) => ({ id, name: id, home: false }));
const row = (id: string, more = {}) => ({
  id,
  title: id,
  boardId: 'house',
  updatedAt: '2030-01-01T00:00:00Z',
  ...more,
});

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
  const space = { space: 'personal', name: null, writable: true, boards: BOARDS, categories: [] };
  expect((await readDocuments(space)).rows.map(({ name }) => name)).toEqual(expected);
});
