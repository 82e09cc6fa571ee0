import { expect, vi } from 'vitest';
import type { CloudControl, RequestFilter } from '../../cloud/contract.ts';

/**
 * Starts a call and returns when its request has reached the server, which answers only after `cloud.clearFaults()`. So
 * the test can change something while the request is running, however slow the computer is.
 */
export async function startWithHeldRequest<Answer>(
  cloud: Pick<CloudControl, 'fault' | 'requests'>,
  request: RequestFilter & { path: string },
  start: () => Promise<Answer>,
): Promise<{ answer: Promise<Answer> }> {
  const count = async () => (await cloud.requests(request)).length;
  const before = await count();
  await cloud.fault({ ...request, effect: 'delay', ms: 600_000 });
  const answer = start();
  await vi.waitFor(async () => expect(await count()).toBeGreaterThan(before));
  return { answer };
}
