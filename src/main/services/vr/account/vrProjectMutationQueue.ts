import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import { requireVrAccountContext, runWithVrAccountContext } from './vrAccountScope.ts';

const queue = createKeyedQueue();

/**
 * Runs all tasks that write a project file one after another, each for the account that queued it. A task must not wait
 * for another task that it queues, because neither would ever finish.
 */
export async function enqueueVrProjectMutation<Result>(task: () => Result | Promise<Result>): Promise<Result> {
  const context = requireVrAccountContext();
  return queue.run('', () => runWithVrAccountContext(context, task));
}
