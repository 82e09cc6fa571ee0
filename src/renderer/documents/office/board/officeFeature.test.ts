/*
 * Answers the question about newer edits with a mock and checks how copying a card ends: it
 * resolves for the file's own id, and rejects with a different code for null and for another id.
 */
import { expect, it, vi } from 'vitest';
import { settleUnsyncedEdits } from '../newVersions.ts';
import { officeFeature } from './officeFeature.ts';

vi.mock('../newVersions.ts', async (original) => ({ ...(await original<object>()), settleUnsyncedEdits: vi.fn() }));

const FILE_ID = `office_${'0'.repeat(24)}`;

it.each([
  ['copies the card', FILE_ID, undefined],
  ['says that the edits are not uploaded', null, 'item_copy_unsent'],
  ['says that the edits are in another file', 'office_2', 'office_edits_separate'],
])('%s after the user has decided about newer edits', async (_what, wantedId, code) => {
  vi.mocked(settleUnsyncedEdits).mockResolvedValueOnce(wantedId);
  const data = { officeFileId: FILE_ID, kind: 'docx', title: 'Contract' };
  const card = { id: 'card', type: 'officeFileNode', position: { x: 0, y: 0 }, data };
  const copied = officeFeature.copyDocuments?.('board', [card as never]);
  // A resolved copy becomes undefined and a rejected one its code, so one comparison covers all
  // cases.
  expect(
    await copied?.then(
      () => undefined,
      (error) => error.code,
    ),
  ).toBe(code);
});
