import type { Application, Dialogs } from '../../desktop/contract.ts';
import { messageOf } from '../../shared/errors/codedError.ts';

const QUIT_GRACE_MS = 1_000;
const SHORT_TOKEN = /^[A-Za-z0-9:_-]{1,80}$/;

/** The box is the only record a user can quote, so it shows a code that is safe to show and worth quoting. */
export function safeStartupErrorCode(error: unknown): string {
  const code = String((error as { code?: unknown } | null | undefined)?.code ?? '');
  return SHORT_TOKEN.test(code) ? code : 'startup_initialization_failed';
}

/** A failed start always ends the process: one box, then the exit, whatever else fails on the way. */
export function createStartupFailureHandler({
  application,
  dialogs,
  closeSplashWindow,
  logger = console,
}: {
  application: Pick<Application, 'on' | 'once' | 'quit' | 'exit'>;
  dialogs: Pick<Dialogs, 'error'>;
  closeSplashWindow: () => void;
  logger?: Pick<Console, 'error'>;
}): (error: unknown) => Promise<void> {
  const complete = [application?.quit, application?.exit, dialogs?.error, closeSplashWindow, logger?.error].every(
    (part) => typeof part === 'function',
  );
  if (!complete) throw new TypeError('startup_failure_handler_dependencies_invalid');
  let handled = false;
  // Whoever closes the splash ends the start, and what then breaks off is no failure.
  application.once('will-quit', () => {
    handled = true;
  });

  return async (error) => {
    if (handled) return;
    handled = true;
    const code = safeStartupErrorCode(error);
    const quietly = async (step: () => unknown): Promise<void> => {
      try {
        await step();
      } catch {
        // The next step is worth more than this one's error.
      }
    };
    await quietly(() => logger.error('[main] startup initialization failed:', code, messageOf(error) || code));
    process.exitCode = 1;
    // The program ends with its last window, and with the splash it would end before anybody has read the box.
    const release = application.on('before-quit', (quit) => quit.prevent());
    await quietly(closeSplashWindow);
    await quietly(() => dialogs.error('Tarvex board 시작 오류', failureText(code)));
    release();
    // A main window that already holds its close would keep a dead start alive, so the quit gets a short deadline.
    setTimeout(() => application.exit(1), QUIT_GRACE_MS).unref();
    try {
      application.quit();
    } catch {
      application.exit(1);
    }
  };
}

function failureText(code: string): string {
  return [
    '앱을 시작하지 못했습니다.',
    '앱을 다시 실행해도 같은 문제가 생기면 설치 파일을 다시 받아 주세요.',
    '',
    `문의하실 때 알려 주세요: ${code}`,
  ].join('\n');
}
