import { createHash } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, it } from 'vitest';
import type { NormalizedPutAuthority } from '../../../../shared/vr/publishing/vrPublishIncrementalPutContract.ts';
import { createVrIncrementalPublishDirectPutClient } from './vrIncrementalPublishDirectPutClient.ts';

it.each([
  ['a large file', 1024 * 1024, 'uploaded'],
  ['a small file', 1, 'vr_incremental_put_timeout'],
])('waits for %s in proportion to its size', async (_case, size, outcome) => {
  const fetch = async () => {
    await wait(200);
    return new Response(null, { status: 200 });
  };
  const buffer = new Uint8Array(size);
  const checksumSha256 = createHash('sha256').update(buffer).digest('hex');
  const authority = { url: '', headers: {}, contentLength: size, checksumSha256 } as NormalizedPutAuthority;
  const client = createVrIncrementalPublishDirectPutClient({ fetch, timeoutMs: 10 });
  const { signal } = new AbortController();
  const result = client.upload({ authority, source: { kind: 'buffer', buffer, size }, signal }).then(
    ({ state }) => state,
    ({ code }) => code,
  );
  expect(await result).toBe(outcome);
});
