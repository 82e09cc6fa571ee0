/*
 * Checks that an error thrown by the remote write reaches the caller as its code, not as its
 * message.
 */
import { expect, test } from 'vitest';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { createBoardCanvasService } from './boardCanvasService.ts';

test('returns the code of a failed write lease, so that the window can say that the computer is offline', async () => {
  // An empty context is enough, because the write function, which would use its client, is never
  // run here.
  const service = createBoardCanvasService({
    account: { getUserWriteContext: () => ({}) } as never,
    runRemoteProjectWrite: async () => {
      throw codedError('account_write_lease_acquire_uncertain', { message: 'Retry with the same write ID.' });
    },
  });
  expect(await service.createBoardCanvas({ boardId: 'board_house', name: 'Hall' })).toEqual({
    success: false,
    error: 'account_write_lease_acquire_uncertain',
  });
});
