import { withDeadline } from '../../../shared/async/deadline.ts';
import { windowClose } from './index.ts';

const SHORT_TASK_MS = 5_000;

/**
 * Keeps the window open while something is exported, imported or copied, because closing it would cancel that without a
 * message. A short task is finished first. For a longer one, the user decides.
 */
export async function holdWindowDuring<Result>(
  task: Promise<Result>,
  code: 'close_export_running' | 'close_import_running' | 'close_copy_running' = 'close_export_running',
): Promise<Result> {
  const settled = task.then(
    () => {},
    () => {},
  );
  const release = windowClose.holdWork({
    freeze() {},
    thaw() {},
    drain: () => withDeadline(() => settled, { ms: SHORT_TASK_MS, code }),
  });
  return task.finally(release);
}
