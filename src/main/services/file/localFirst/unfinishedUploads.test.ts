/*
 * Drives the pass function of createUnfinishedUploads directly, so no timer runs and the number of
 * passes is exact. A mocked finishInterrupted stands for the journal of earlier runs and a mocked
 * continueUpload for the outbox records; counting their calls shows which passes reached them.
 */
import { expect, test, vi } from 'vitest';
import { createUnfinishedUploads, type UnfinishedUploadsOptions } from './unfinishedUploads.ts';

/**
 * The incarnation stays at 1. The first pass sees it differ from the initial 0 and resets the
 * delays; later passes keep them, which the counts below depend on.
 */
const sessions = {
  isCurrentSessionUsable: () => true,
  captureAccountScope: () => ({ userId: 'mina', generation: 1 }),
  isAccountScopeCurrent: () => true,
  getSessionIncarnation: () => 1,
};

function uploadsWith(parts: Pick<UnfinishedUploadsOptions, 'finishInterrupted'> & { records?: object[] }) {
  const { records = [], finishInterrupted } = parts;
  const continueUpload = vi.fn();
  const outbox = { list: async () => ({ records, issues: [], entryCount: records.length }) as never };
  const { pass } = createUnfinishedUploads({ outbox, coordinator: { continueUpload }, sessions, finishInterrupted });
  return { pass, continueUpload };
}

test.each([
  ['without a connection', { finished: 0, pending: 1, refused: 0 }],
  ['after all images were sent', { finished: 1, pending: 0, refused: 0 }],
])('looks for interrupted uploads in every pass %s', async (_case, outcome) => {
  const finishInterrupted = vi.fn().mockResolvedValue(outcome);
  const { pass } = uploadsWith({ finishInterrupted });
  for (let count = 0; count < 10; count += 1) await pass();
  expect(finishInterrupted).toHaveBeenCalledTimes(10);
});

// The delay doubles from one pass: the calls fall in passes 1, 2, 4 and 8, and the next would be
// in pass 16.
test('waits longer after each refusal of the server', async () => {
  const finishInterrupted = vi.fn().mockResolvedValue({ finished: 0, pending: 1, refused: 1 });
  const { pass } = uploadsWith({ finishInterrupted });
  for (let count = 0; count < 10; count += 1) await pass();
  expect(finishInterrupted).toHaveBeenCalledTimes(4);
});

test('continues other uploads although the journal of earlier runs is damaged', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const finishInterrupted = vi.fn().mockRejectedValue(new Error('asset_upload_recovery_journal_corrupt'));
  const record = { operationId: 'lamp', state: 'prepared', updatedAt: '2027-01-02T00:00:00Z' };
  const { pass, continueUpload } = uploadsWith({ finishInterrupted, records: [record] });
  // Passes 1, 2 and 4 end at the journal error. Pass 3 skips the journal, because its next try is
  // due in pass 4, and so reaches the record.
  for (let count = 0; count < 4; count += 1) await pass();
  expect(continueUpload).toHaveBeenCalled();
});
