import { expect, test, vi } from 'vitest';
import { createUnfinishedUploads } from './unfinishedUploads.ts';

test('tries the uploads of earlier runs again until the server has all images', async () => {
  const finishInterrupted = vi
    .fn()
    .mockResolvedValueOnce({ finished: 0, pending: 1 }) // The program was started without a connection.
    .mockResolvedValue({ finished: 1, pending: 0 });
  const { pass } = createUnfinishedUploads({
    outbox: { list: async () => ({ records: [], issues: [], entryCount: 0 }) },
    coordinator: { continueUpload: vi.fn() },
    sessions: {
      isCurrentSessionUsable: () => true,
      captureAccountScope: () => ({ userId: 'mina', generation: 1 }),
      isAccountScopeCurrent: () => true,
      getSessionIncarnation: () => 1,
    },
    finishInterrupted,
  });
  for (let count = 0; count < 4; count += 1) await pass();
  expect(finishInterrupted).toHaveBeenCalledTimes(2);
});
