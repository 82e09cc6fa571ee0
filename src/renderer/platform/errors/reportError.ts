import { hasDesktopBridge, invokeMain } from '../../bridge/index.ts';
import { placeOf } from '../pages/navigation.ts';

/** A screen that fails with every frame must not keep the main process writing. */
const REPORTS_PER_MINUTE = 30;
/**
 * The browser reports this while a window is resized, up to once a frame. It is not an error, so it has a limit of its
 * own: otherwise the real errors of that minute would not be reported.
 */
const LAYOUT_NOTICE = 'ResizeObserver loop';

const reports = { errors: 0, notices: 0 };

/** Tells the error log of something that went wrong on this page. */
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
    // The console has it already, and a failed report is no reason for another.
  });
}

/** Everything that nobody caught. */
export function reportUncaughtErrors(): void {
  addEventListener('error', ({ error, message, filename, lineno }) =>
    reportError(error ?? message, { type: 'error', at: `${filename}:${lineno}` }),
  );
  addEventListener('unhandledrejection', ({ reason }) => reportError(reason, { type: 'unhandledrejection' }));
}
