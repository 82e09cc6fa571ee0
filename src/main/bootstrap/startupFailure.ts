import type { Application, Dialogs } from '../../desktop/contract.ts';
import { messageOf } from '../../shared/errors/codedError.ts';
import { mainTexts } from '../locales/index.ts';

const QUIT_GRACE_MS = 1_000;
const SHORT_TOKEN = /^[A-Za-z0-9:_-]{1,80}$/;

/** What the user can do about failures with a known cause. */
const CAUSES: Readonly<Record<string, keyof ReturnType<typeof mainTexts>['startup']>> = {
  ENOSPC: 'diskFull',
  EDQUOT: 'diskFull',
  EROFS: 'notWritable',
  EACCES: 'notWritable',
  EPERM: 'notWritable',
  browser_not_found: 'browserMissing',
  browser_is_snap: 'browserIsSnap',
  browser_start_failed: 'browserFailed',
  display_missing: 'displayMissing',
  program_not_responding: 'notResponding',
  program_still_quitting: 'stillQuitting',
};

/** Returns an error code that is safe to show. The dialog is the only information that a user can quote to support. */
export function safeStartupErrorCode(error: unknown): string {
  const code = String((error as { code?: unknown } | null | undefined)?.code ?? '');
  return SHORT_TOKEN.test(code) ? code : 'startup_initialization_failed';
}

/**
 * Ends the process after a failed start: it shows one error dialog and then exits, even if some of these steps fail.
 */
export function createStartupFailureHandler({
  application,
  dialogs,
  closeSplashWindow,
  logger = console,
}: {
  application: Pick<Application, 'locale' | 'on' | 'once' | 'quit' | 'exit'>;
  dialogs: Pick<Dialogs, 'error'>;
  closeSplashWindow: () => void;
  logger?: Pick<Console, 'error'>;
}): (error: unknown) => Promise<void> {
  const complete = [application?.quit, application?.exit, dialogs?.error, closeSplashWindow, logger?.error].every(
    (part) => typeof part === 'function',
  );
  if (!complete) throw new TypeError('startup_failure_handler_dependencies_invalid');
  let handled = false;
  // A user who closes the splash ends the start. Errors that follow from that are not failures.
  application.once('will-quit', () => {
    handled = true;
  });

  return async (error) => {
    if (handled) return;
    handled = true;
    const code = safeStartupErrorCode(error);
    const texts = mainTexts(application.locale).startup;
    const quietly = async (step: () => unknown): Promise<void> => {
      try {
        await step();
      } catch {
        // Ignore the error, so that the next step still runs.
      }
    };
    await quietly(() => logger.error('[main] startup initialization failed:', code, messageOf(error) || code));
    process.exitCode = 1;
    // Closing the splash closes the last window, which would quit the program before the user has read the dialog.
    const release = application.on('before-quit', (quit) => quit.prevent());
    await quietly(closeSplashWindow);
    await quietly(() =>
      dialogs.error(texts.title, [texts.message, texts[CAUSES[code] ?? 'unknown'], '', texts.code + code].join('\n')),
    );
    release();
    // A main window that blocks its own close would keep the failed program running, so force the exit after a short
    // delay.
    setTimeout(() => application.exit(1), QUIT_GRACE_MS).unref();
    try {
      application.quit();
    } catch {
      application.exit(1);
    }
  };
}
