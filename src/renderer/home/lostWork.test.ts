import { expect, it, vi } from 'vitest';
import type { ProjectRecord } from '../../shared/board/records.ts';
import { setCurrentAccount } from '../bridge/account.ts';
import { projectActions, projects } from '../project/index.ts';
import { listLostWork } from './lostWork.ts';

const { copyTo, remove } = vi.hoisted(() => ({
  copyTo: vi.fn(async (_projectId: string) => {}),
  remove: vi.fn(async () => {}),
}));
vi.mock('../platform/drafts/draftSenders.ts', async (readOriginal) => ({
  ...(await readOriginal<object>()),
  listLostDrafts: async () => [{ documentId: 'page_1', title: 'Kitchen', copyTo, remove }],
}));
vi.mock('../project/live/lostEdits.ts', () => ({ listLostEdits: async () => [] }));
vi.mock('../project/commands/changeFailure.ts', () => ({ showChangeFailure: async () => {} }));
vi.mock('../platform/pages/navigation.ts', () => ({ openPage: () => {}, openPageFromHere: () => {} }));

it('saves a lost page in the project of the failed attempt, and keeps its draft until then', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.stubGlobal('tarvexbrdBridge', { invoke: async () => ({ ok: true, documents: [] }) });
  setCurrentAccount({ userId: 'user', signedIn: true, sessionIncarnation: 1 });
  const create = vi.spyOn(projectActions, 'createProject').mockImplementation(async ({ id = '', name }) => {
    const folder: ProjectRecord = { id: 'folder', name: '', boards: [{ id, name }] };
    projects.store.setState({ projects: [folder] });
    return id;
  });
  copyTo.mockRejectedValueOnce(new Error('fetch failed'));
  await (await listLostWork())[0]?.save();
  expect(remove).not.toHaveBeenCalled();
  await (await listLostWork())[0]?.save();
  expect(create).toHaveBeenCalledTimes(1);
  expect(copyTo.mock.calls[1]).toEqual(copyTo.mock.calls[0]);
  expect(remove).toHaveBeenCalledTimes(1);
});
