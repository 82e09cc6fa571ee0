/*
 * Follows edits through every fallback of uploadEdits. The plain upload fails with the given code,
 * the mocked question is answered with yes, and the separate file is refused in the old project.
 * Only the third request, which names a new project, succeeds.
 */
import { expect, it, vi } from 'vitest';
import { projectActions } from '../../project/index.ts';
import { uploadEdits } from './newVersions.ts';

vi.mock('../../platform/pages/navigation.ts', () => ({ openPageFromHere: () => () => {} }));
vi.mock('../../ui/index.ts', async (readOriginal) => ({
  ...(await readOriginal<object>()),
  confirm: vi.fn(async () => true),
}));

it.each(['office_file_not_found', 'office_file_edit_forbidden'])(
  'saves edits in a new project if the user has lost access to the file: %s',
  async (error) => {
    // Returns the id it was given, so the test can compare the project that was created with the
    // one that received the file.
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
    // The code doubles as the file id, which gives each case its own key among the running
    // uploads.
    expect(await uploadEdits({ fileId: error, title: 'Contract' })).toBe('office_new');
    expect(saved).toEqual([create.mock.lastCall?.[0].id]);
  },
);
