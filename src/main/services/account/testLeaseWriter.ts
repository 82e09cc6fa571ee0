/**
 * For tests: a program run that only makes leased writes and can be killed at any moment. It prints a line before each
 * write and another one with the result that a caller would see.
 */
import { writeSync } from 'node:fs';
import { z } from 'zod';
import { isDefiniteFailure, uncertainFailure } from '../../../shared/errors/uncertainFailure.ts';
import { readReceipt } from '../../../shared/records/exactRecord.ts';
import { authSessionProvider as provider } from '../../supabase/auth/authSessionProvider.ts';
import { testSession } from '../../supabase/auth/testBackEnd.ts';
import { bindAppPaths } from '../../utils/appPaths.ts';
import { requestJson } from '../ai/server/paidAiServerClient.ts';
import {
  type LeasedWrite,
  recoverAccountWrites,
  runAssetWrite,
  runHistoryWrite,
  runProjectWrite,
} from './accountWriteLeaseExecution.ts';

/**
 * With a count of 0 the run writes nothing and only recovers what earlier runs left behind.
 */
const [userId = '', userDataFolder = '', first = '0', count = '0'] = process.argv.slice(2);
const LANES = 12;
const receipt = z.strictObject({ success: z.literal(true), id: z.int() });
/**
 * The id picks the kind: 0, 1 and 2 are a project, a history and an asset write, and 3 is a
 * project write again.
 */
const KINDS = [runProjectWrite, runHistoryWrite, runAssetWrite];

bindAppPaths({ userDataFolder, packaged: false, platform: process.platform });
// The session must begin before the scope is captured below, since every write and the recovery
// use that scope.
provider.beginSessionIncarnation(testSession(userId));
console.warn = () => {};

/**
 * Writes synchronously, so a line that was reported is already in the pipe when the process is
 * killed.
 */
const report = (...words: unknown[]) => writeSync(1, `${words.join(' ')}\n`);
const expectedAccountScope = provider.captureAccountScope();

let next = Number(first);
const end = next + Number(count);
await Promise.all(
  Array.from({ length: LANES }, async () => {
    // No `await` lies between the comparison and the increment, so two lanes never take the same
    // id.
    while (next < end) await writeOne(next++);
  }),
);
report('recovered', JSON.stringify(await recoverAccountWrites(expectedAccountScope)));
process.exit(0);

async function writeOne(id: number): Promise<void> {
  let isSent = false;
  const input: LeasedWrite<unknown> = {
    expectedAccountScope,
    async write(lease) {
      // Set before the request leaves. From here on an error may hide a write that the server has
      // stored.
      isSent = true;
      const body = { id, ...lease };
      const answer = await requestJson('/api/test/write', { method: 'POST', body, expectedAccountScope });
      return readReceipt(receipt, answer, { id }, () => uncertainFailure('test_write_uncertain'));
    },
  };
  report('started', id);
  try {
    await KINDS[id % KINDS.length]?.(input);
    report('done', id);
  } catch (error) {
    // "refused" promises that nothing was stored: either `write` was never called, or the failure
    // is definite. Everything else is "unknown".
    report(isSent && !isDefiniteFailure(error) ? 'unknown' : 'refused', id);
  }
}
