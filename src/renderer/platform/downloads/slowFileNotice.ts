import { addToast, dismissToast } from '../../ui/index.ts';

/** Most files are ready earlier. */
const NOTICE_DELAY_MS = 500;

/** Creating a large file can take a minute, and nothing else on the page shows that the export has started. */
export async function withSlowFileNotice<Result>(message: string, create: () => Promise<Result>): Promise<Result> {
  let notice: string | null = null;
  const timer = setTimeout(() => {
    notice = addToast({ message, duration: 0 });
  }, NOTICE_DELAY_MS);
  try {
    return await create();
  } finally {
    clearTimeout(timer);
    if (notice) dismissToast(notice);
  }
}
