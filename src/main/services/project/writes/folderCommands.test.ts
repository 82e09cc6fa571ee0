/*
 * Checks that a failed remote write keeps its error code in the answers for renaming and deleting
 * a folder. Both cases share one set of commands.
 */
import { expect, it, vi } from 'vitest';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { createFolderCommands } from './folderCommands.ts';

const commands = createFolderCommands({
  account: { getUserWriteContext: () => ({}), isContextCurrent: () => true },
  // Rejects without calling `write`, so the empty context is enough and no client is needed. The
  // account counts as unchanged, because deletion would otherwise return a different refusal.
  runRemoteProjectWrite: async () => {
    throw codedError('account_write_lease_acquire_uncertain', { message: 'Retry with the same write ID.' });
  },
} as never);

it.each([
  ['renamed', () => commands.updateProjectMetadata({ projectId: 'proj_a', name: 'Villa' })],
  ['deleted', () => commands.removeProject('proj_a', 'proj_b')],
])('returns the error code if a folder can’t be %s, so that the window can explain it', async (_case, run) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(await run()).toMatchObject({ success: false, code: 'account_write_lease_acquire_uncertain' });
});
