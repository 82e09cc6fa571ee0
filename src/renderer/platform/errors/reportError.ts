import { hasDesktopBridge, invokeMain } from '../../bridge/index.ts';
import { placeOf } from '../pages/navigation.ts';

/** Prevents a screen that fails in every frame from flooding the error log. */
const REPORTS_PER_MINUTE = 30;
/**
 * The browser reports this while a window is resized, up to once a frame. It is not an error, so it has a limit of its
 * own: otherwise the real errors of that minute would not be reported.
 */
const LAYOUT_NOTICE = 'ResizeObserver loop';

const reports = { errors: 0, notices: 0 };

/** Writes an error of this page to the error log. */
export function reportError(error: unknown, context: Record<string, unknown> = {}): void {
  const { message, stack } = error instanceof Error ? error : { message: String(error), stack: undefined };
  const kind = message.includes(LAYOUT_NOTICE) ? 'notices' : 'errors';
  if (!hasDesktopBridge() || reports[kind] >= REPORTS_PER_MINUTE) return;
  if (reports[kind] === 0) setTimeout(() => (reports[kind] = 0), 60_000);
  reports[kind] += 1;
  invokeMain('log:renderer-error', {
    message,
    ...(stack && { stack }),
    context: { screen: placeOf(location.hash).route, ...context },
  }).catch(() => {
    // The error is in the console already. Reporting the failed report could repeat forever.
  });
}

/** Reports uncaught errors and unhandled rejections. */
export function reportUncaughtErrors(): void {
  addEventListener('error', ({ error, message, filename, lineno }) =>
    reportError(error ?? message, { type: 'error', at: `${filename}:${lineno}` }),
  );
  addEventListener('unhandledrejection', ({ reason }) => reportError(reason, { type: 'unhandledrejection' }));
}
