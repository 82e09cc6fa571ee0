import { randomUUID } from 'node:crypto';

/** The server accepts only these ids. */
const UUID_V4 = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

/**
 * Returns the id of the history entry for a result that a window has made. It contains the job id, so that a repeated
 * request doesn't add a second entry, and the result can be found after a sign-out.
 */
export function localHistoryIdOf(jobId: string): string {
  return `hist_${UUID_V4.test(jobId) ? jobId : randomUUID()}`;
}
