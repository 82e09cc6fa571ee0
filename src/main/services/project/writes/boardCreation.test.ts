/*
 * Checks which refusals of the slides still let a recovery copy be written. The slide step rejects
 * with the given code, and every write to the test client is refused with `folder_missing`. The
 * error in the answer therefore shows which of the two steps ended the creation.
 */
import { expect, it, vi } from 'vitest';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { registerProjectExtensions } from '../projectExtensions.ts';
import type { ProjectParts } from '../projectParts.ts';
import { refusal, testParts } from '../testClient.ts';
import { createBoardCreation } from './boardCreation.ts';

vi.spyOn(console, 'warn').mockImplementation(() => {});

it.each([
  ['board_not_found', true],
  ['markup_edit_forbidden', true],
  ['markup_server_timeout', false],
])(
  'after the slides were refused with %s, saves the edits of a deleted project as a copy: %s',
  async (code, isSaved) => {
    registerProjectExtensions({ sendDocumentChanges: () => Promise.reject(codedError(code)) });
    const { calls, ...parts } = testParts(() => refusal('folder_missing'));
    const board = { id: 'board_new', copiedFrom: 'board_deleted' };
    const request = { projectId: 'proj_1', recoveryCopy: true, board };
    const answer = await createBoardCreation(parts as Partial<ProjectParts> as ProjectParts).createBoard(request);
    // `folder_missing` means that the write was tried. The original code means that creation
    // stopped before it.
    expect(answer).toMatchObject({ success: false, error: isSaved ? 'folder_missing' : code });
    expect(calls.length > 0).toBe(isSaved);
  },
);
