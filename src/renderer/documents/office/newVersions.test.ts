import { expect, it, vi } from 'vitest';
import { chooseFile } from '../../bridge/index.ts';
import { projectActions } from '../../project/index.ts';
import { confirm } from '../../ui/index.ts';
import { chooseNewVersion, uploadEdits } from './newVersions.ts';

vi.mock('../../platform/pages/navigation.ts', () => ({ openPageFromHere: () => () => {} }));
vi.mock('../../bridge/index.ts', async (readOriginal) => ({ ...(await readOriginal<object>()), chooseFile: vi.fn() }));
vi.mock('../../ui/index.ts', async (readOriginal) => ({
  ...(await readOriginal<object>()),
  confirm: vi.fn(async () => true),
}));

it.each(['office_file_not_found', 'office_file_edit_forbidden'])(
  'saves edits in a new project if the user has lost access to the file: %s',
  async (error) => {
    const create = vi.spyOn(projectActions, 'createProject').mockImplementation(async ({ id = '' }) => id);
    const saved: unknown[] = [];
    const answerOf = (request: { newTitle?: string; boardId?: string }) => {
      if (request.newTitle === undefined) return { success: false, error };
      if (!request.boardId) return { success: false, error: 'office_file_edit_forbidden' };
      saved.push(request.boardId);
      return { success: true, file: { id: 'office_new', kind: 'docx', title: 'Contract', boardId: request.boardId } };
    };
    vi.stubGlobal('tarvexbrdBridge', {
      invoke: async (channel: string, request: object) =>
        channel === 'office-files:use-edits' ? answerOf(request) : { success: true, files: [] },
    });
    expect(await uploadEdits({ fileId: error, title: 'Contract' })).toBe('office_new');
    expect(saved).toEqual([create.mock.lastCall?.[0].id]);
  },
);

it.each([
  ['Contract.docx', 1, 0],
  ['Contract.docx', 2, 1],
  ['Invoice.docx', 1, 1],
])('asks before %s replaces version %i of a contract for good', async (name, version, questions) => {
  vi.mocked(chooseFile).mockResolvedValueOnce(new File(['new'], name));
  vi.mocked(confirm).mockClear();
  vi.mocked(confirm).mockResolvedValueOnce(false);
  const uploaded = vi.fn(async (_channel: string, _request: object) => ({
    success: true,
    files: [],
    file: { version, boardId: 'house' },
  }));
  vi.stubGlobal('tarvexbrdBridge', { invoke: uploaded, getPathForFile: () => '/contract.docx' });
  await chooseNewVersion('house', { id: 'office_1', kind: 'docx', title: 'Contract' });
  expect(confirm).toHaveBeenCalledTimes(questions);
  const requests = uploaded.mock.calls.filter(([channel]) => channel === 'office-files:add-version');
  expect(requests).toMatchObject(questions ? [] : [[{}, { baseVersion: version }]]);
});
