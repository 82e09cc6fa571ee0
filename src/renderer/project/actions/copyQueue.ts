import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';

/**
 * Deleting a project or one of its boards waits until it has been copied. Otherwise, users who duplicate it and delete the
 * original right away would get no copy.
 */
export const copyQueue = createKeyedQueue();
