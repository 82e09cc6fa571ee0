import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import { requireVrAccountContext, runWithVrAccountContext } from './vrAccountScope.ts';

const queue = createKeyedQueue();

/**
 * Runs everything that writes a project's file, one task after another, each for the account that queued it. A task must
 * not wait for another one that it queues: it would wait for ever.
 */
export async function enqueueVrProjectMutation<Result>(task: () => Result | Promise<Result>): Promise<Result> {
  const context = requireVrAccountContext();
  return queue.run('', () => runWithVrAccountContext(context, task));
}
