import { addToast, dismissToast } from './toasts.tsx';

const NOTICE_DELAY_MS = 500;

/** Shows the message if the task takes long and nothing else on the page tells that it has started. */
export async function withSlowNotice<Result>(message: string, run: () => Promise<Result>): Promise<Result> {
  let notice: string | null = null;
  const timer = setTimeout(() => {
    notice = addToast({ message, duration: 0 });
  }, NOTICE_DELAY_MS);
  try {
    return await run();
  } finally {
    clearTimeout(timer);
    if (notice) dismissToast(notice);
  }
}
