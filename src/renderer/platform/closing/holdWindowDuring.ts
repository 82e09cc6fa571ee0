import { withDeadline } from '../../../shared/async/deadline.ts';
import { windowClose } from './index.ts';

const SHORT_EXPORT_MS = 5_000;

/**
 * Keeps the window open while a file is exported, because closing it would cancel the export without a message. A short
 * export is finished first. For a longer one, the user decides.
 */
export async function holdWindowDuring<Result>(task: Promise<Result>): Promise<Result> {
  const settled = task.then(
    () => {},
    () => {},
  );
  const release = windowClose.holdWork({
    freeze() {},
    thaw() {},
    drain: () => withDeadline(() => settled, { ms: SHORT_EXPORT_MS, code: 'close_export_running' }),
  });
  return task.finally(release);
}
