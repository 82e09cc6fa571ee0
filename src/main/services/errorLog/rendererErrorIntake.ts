/*
 * Turns an unchecked report from a page into a saved error entry, or into a count in the resize
 * loop log if its message is only a ResizeObserver notice, and answers once saving has settled.
 */
import type { RendererErrorReport } from '../../../shared/channels/error.ts';
import type { ErrorLogService } from './errorLogService.ts';
import { isResizeObserverLoopNotice, type ResizeLoopLog } from './resizeLoopLog.ts';

/** Receives the error reports of pages. */
export function createRendererErrorIntake({
  errorLog,
  resizeLoopLog,
}: {
  errorLog: Pick<ErrorLogService, 'persist' | 'saved'>;
  resizeLoopLog?: Pick<ResizeLoopLog, 'note'>;
}) {
  return async (report: Partial<RendererErrorReport> | null): Promise<{ ok: true; recorded?: false }> => {
    // A null report becomes an empty object, so it is still persisted, with level error and no
    // message.
    const { message, stack, level, context } = report ?? {};
    if (isResizeObserverLoopNotice(message)) {
      resizeLoopLog?.note(context?.screen);
      return { ok: true, recorded: false };
    }
    errorLog.persist({
      source: 'renderer',
      level: level === 'warn' ? 'warn' : 'error',
      message,
      stack: typeof stack === 'string' ? stack : null,
      context,
    });
    // The page may be closing, so answer only after its report is saved.
    await errorLog.saved().catch(() => {});
    return { ok: true };
  };
}
