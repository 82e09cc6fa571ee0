import type { RendererErrorReport } from '../../../shared/channels/error.ts';
import type { ErrorLogService } from './errorLogService.ts';
import { isResizeObserverLoopNotice, type ResizeLoopLog } from './resizeLoopLog.ts';

/** Takes what a page tells of its own errors. */
export function createRendererErrorIntake({
  errorLog,
  resizeLoopLog,
}: {
  errorLog: Pick<ErrorLogService, 'persist' | 'saved'>;
  resizeLoopLog?: Pick<ResizeLoopLog, 'note'>;
}) {
  return async (report: Partial<RendererErrorReport> | null): Promise<{ ok: true; recorded?: false }> => {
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
    // A page may be on its way out: it hears of its report only when the report is safe.
    await errorLog.saved().catch(() => {});
    return { ok: true };
  };
}
