import { expect, it, vi } from 'vitest';
import type { ProjectRecord } from '../../shared/board/records.ts';
import { setCurrentAccount } from '../bridge/account.ts';
import { noteClosingSlides } from '../documents/slides/session/closingSlides.ts';
import { projectActions, projects } from '../project/index.ts';
import { listLostWork } from './lostWork.ts';

const { copyTo, remove, saveInOtherProject } = vi.hoisted(() => ({
  copyTo: vi.fn(async (_projectId: string) => {}),
  remove: vi.fn(async () => {}),
  saveInOtherProject: vi.fn(async () => {}),
}));
vi.mock('../imageEditor/page/useDocumentSession.ts', () => ({ saveInOtherProject }));
vi.mock('../platform/drafts/draftSenders.ts', async (readOriginal) => ({
  ...(await readOriginal<object>()),
  listLostDrafts: async () => [{ documentId: 'page_1', title: 'Kitchen', copyTo, remove }],
}));
vi.mock('../project/live/lostEdits.ts', () => ({ listLostEdits: async () => [] }));
vi.mock('../project/commands/changeFailure.ts', () => ({ isRetryable: () => true, showChangeFailure: async () => {} }));
vi.mock('../platform/pages/navigation.ts', () => ({ openPage: () => {}, openPageFromHere: () => {} }));

it('saves a lost page in the project of the failed attempt, and keeps its draft until then', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.stubGlobal('tarvexbrdBridge', { invoke: async () => ({ ok: true, documents: [], drafts: [] }) });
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

it('saves an edited image elsewhere only if its project can not be opened any more', async () => {
  const copies = ['board_gone', 'board_listed', null].map((boardId) => ({
    docId: `of_${boardId}`,
    boardId,
    fileName: '',
  }));
  vi.stubGlobal('tarvexbrdBridge', { invoke: async () => ({ ok: true, documents: [], drafts: copies }) });
  vi.stubGlobal('localStorage', { getItem: () => null });
  setCurrentAccount({ userId: 'user', signedIn: true, sessionIncarnation: 1 });
  const folder: ProjectRecord = { id: 'folder', name: '', boards: [{ id: 'board_listed', name: '' }] };
  projects.store.setState({ projects: [folder], isComplete: true, isOffline: false });
  const images = (await listLostWork()).filter(({ id }) => id !== 'page_1');
  expect(images.map(({ id }) => id)).toEqual(['of_board_gone']);
  await images[0]?.save();
  expect(saveInOtherProject).toHaveBeenCalledWith('of_board_gone', '', expect.stringMatching(/^board_/));
});

it('lists slides whose last edits are still being saved when the home screen opens', async () => {
  const documents: object[] = [];
  vi.stubGlobal('tarvexbrdBridge', { invoke: async () => ({ ok: true, documents: [...documents], drafts: [] }) });
  vi.stubGlobal('localStorage', { getItem: () => null });
  setCurrentAccount({ userId: 'user', signedIn: true, sessionIncarnation: 1 });
  projects.store.setState({ projects: [], isComplete: true, isOffline: false });
  const saved = new Promise((resolve) => setTimeout(resolve, 20)).then(() => {
    documents.push({ id: 'drawing_plan', title: 'Plan', boardId: 'board_gone', documentSpace: { kind: 'personal' } });
  });
  noteClosingSlides('drawing_plan', saved);
  expect((await listLostWork()).map(({ id }) => id)).toContain('drawing_plan');
});
