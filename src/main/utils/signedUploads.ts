import { uncertainFailure } from '../../shared/errors/uncertainFailure.ts';
import { createStallTimer } from './stallTimer.ts';

/**
 * Uploads to a signed URL of the object store. It is valid for some minutes and expires if other uploads take long or
 * the computer sleeps, so a refused upload is repeated once with a new URL. `put` must throw an error with the status
 * of the answer. `renew` returns null if the server has the bytes meanwhile.
 */
export async function putToSignedUrl<Target>(
  target: Target,
  put: (target: Target) => Promise<unknown>,
  renew: () => Promise<Target | null>,
): Promise<void> {
  try {
    await put(target);
  } catch (error) {
    if ((error as { status?: unknown } | null)?.status !== EXPIRED) throw error;
    const renewed = await renew();
    if (renewed) await put(renewed);
  }
}

const EXPIRED = 403;
/** Enough for the last megabyte if five uploads share a connection of 0.5 Mbit/s. */
const STALL_MS = 90_000;

/**
 * Aborts an upload that makes no progress. Only a few uploads run at once, so stalled ones would block all others for minutes.
 * `send` must pass both the body and the signal to the request.
 */
export async function sendUnlessStalled<Answer>(
  body: ReadableStream<Uint8Array>,
  send: (body: ReadableStream<Uint8Array>, signal: AbortSignal) => Promise<Answer>,
): Promise<Answer> {
  const { signal, watch, stop } = createStallTimer(STALL_MS, () => uncertainFailure('upload_stalled'));
  try {
    return await send(watch(body), signal);
  } finally {
    stop();
  }
}
