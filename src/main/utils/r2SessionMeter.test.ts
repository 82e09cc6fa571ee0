/*
 * Checks how names are sorted into contexts, how attempts and sizes add up, and that tokens of an
 * earlier account count nothing. The tests share one meter in memory, so each starts with a reset
 * and with `user` as the signed-in account.
 */
import { beforeEach, expect, it } from 'vitest';
import {
  beginR2Request,
  beginR2SessionTrace,
  completeR2Request,
  configureSessionIdentityProvider,
  getR2SessionMetrics,
  recordAssetCacheEvent,
  resetR2SessionMetrics,
} from './r2SessionMeter.ts';

let user: string | null;
beforeEach(() => {
  user = 'u';
  configureSessionIdentityProvider(() => user);
  resetR2SessionMetrics();
});
const contextNamed = (name: string) => getR2SessionMetrics().byContext.find(({ context }) => context === name);

it.each([
  [' ASSET:SAVE ', 'asset_save'],
  ['history_preview', 'history_list'],
  ['asset_download', 'other'],
  [{ r2Context: { surface: 'asset_load' } }, 'asset_repair'],
])('counts %j as %s', (input, context) => {
  const sessionToken = beginR2SessionTrace(input);
  expect(recordAssetCacheEvent({ event: 'local_file_hit', sessionToken })).toBe(true);
  expect(contextNamed(context)?.localFileCacheHits).toBe(1);
});

it('counts requests including their retries', () => {
  const begin = () => beginR2Request({ operation: 'GET', context: 'video_player' });
  completeR2Request(begin(), { responseBytes: 10.4, requestAttempts: 3 });
  // `'x'` is no number and counts as one attempt, which gives 3 + 1 = 4 attempts and 2 + 0 = 2
  // retries. The missing object is a failed call of its context, but `getFailed` is 1 - 1 = 0.
  completeR2Request(begin(), { ok: false, notFound: true, requestAttempts: 'x' });
  expect(getR2SessionMetrics().totals).toMatchObject({
    sdkCalls: 2,
    requestAttempts: 4,
    retries: 2,
    getCalls: 2,
    getNotFound: 1,
    getFailed: 0,
    downloadedBytes: 10,
  });
  expect(contextNamed('video_player')).toMatchObject({ getCalls: 2, failedCalls: 1, downloadedBytes: 10 });
});

it('never counts requests of an earlier account or period', () => {
  const request = beginR2Request({ operation: 'put' });
  const sessionToken = beginR2SessionTrace('asset_save');
  // The meter notices the new account at the next call, and from then on both tokens are out of
  // date.
  user = 'v';
  expect(completeR2Request(request)).toBe(false);
  expect(recordAssetCacheEvent({ event: 'remote_missing', sessionToken })).toBe(false);
  expect(recordAssetCacheEvent({ event: 'remote_missing' })).toBe(true);
  expect(recordAssetCacheEvent({ event: 'toString' })).toBe(false);
  expect(getR2SessionMetrics().totals).toMatchObject({ putCalls: 0, remoteMissing: 1 });
});
