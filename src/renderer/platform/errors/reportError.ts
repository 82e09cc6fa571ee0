import { hasDesktopBridge, invokeMain } from '../../bridge/index.ts';
import { placeOf } from '../pages/navigation.ts';

/** A screen that fails with every frame must not keep the main process writing. */
const REPORTS_PER_MINUTE = 30;

let reports = 0;

/** Tells the error log of something that went wrong on this page. */
export function reportError(error: unknown, context: Record<string, unknown> = {}): void {
  if (!hasDesktopBridge() || reports >= REPORTS_PER_MINUTE) return;
  if (reports === 0) setTimeout(() => (reports = 0), 60_000);
  reports += 1;
  const { message, stack } = error instanceof Error ? error : { message: String(error), stack: undefined };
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
