import type { Application, Dialogs } from '../../desktop/contract.ts';
import { type PromptLanguage, type PromptText, promptLanguage } from '../../shared/constants/closePromptTexts.ts';
import { messageOf } from '../../shared/errors/codedError.ts';

const QUIT_GRACE_MS = 1_000;
const SHORT_TOKEN = /^[A-Za-z0-9:_-]{1,80}$/;

const TITLE: PromptText = { ko: 'Tarvex board 시작 오류', en: 'Tarvex board could not start' };
const MESSAGE: PromptText = { ko: '앱을 시작하지 못했습니다.', en: 'The app could not start.' };
const CODE_LABEL: PromptText = { ko: '문의하실 때 알려 주세요: ', en: 'If you contact support, please quote: ' };
const UNKNOWN_CAUSE: PromptText = {
  ko: '앱을 다시 실행해도 같은 문제가 생기면 설치 파일을 다시 받아 주세요.',
  en: 'If this happens again, download and install the app again.',
};
const DISK_FULL: PromptText = {
  ko: '디스크에 남은 공간이 없습니다. 공간을 확보한 뒤 다시 실행해 주세요.',
  en: 'The disk is full. Free up some space, then start the app again.',
};
const NOT_WRITABLE: PromptText = {
  ko: '이 컴퓨터의 데이터 폴더에 쓸 수 없습니다. 폴더 권한과 디스크 상태를 확인해 주세요.',
  en: 'The app cannot write to its data folder. Check the permissions of the folder and the state of the disk.',
};
/** What the user can do about failures with a known cause. */
const CAUSES: Readonly<Record<string, PromptText>> = {
  ENOSPC: DISK_FULL,
  EDQUOT: DISK_FULL,
  EROFS: NOT_WRITABLE,
  EACCES: NOT_WRITABLE,
  EPERM: NOT_WRITABLE,
  browser_not_found: {
    ko: 'Chromium, Google Chrome, Microsoft Edge 중 하나가 필요합니다. 설치한 뒤 다시 실행해 주세요.',
    en: 'The app needs Chromium, Google Chrome or Microsoft Edge. Install one of them, then start the app again.',
  },
  display_missing: {
    ko: '창을 열 수 있는 그래픽 화면이 없습니다. 데스크톱에 로그인한 뒤 다시 실행해 주세요.',
    en: 'There is no graphical desktop to open windows on. Sign in to one, then start the app again.',
  },
  program_not_responding: {
    ko: '이미 실행 중인 앱이 응답하지 않습니다. 작업 관리자에서 종료한 뒤 다시 실행해 주세요.',
    en: 'The app is already running but does not respond. End it in the task manager, then start it again.',
  },
  program_still_quitting: {
    ko: '이전에 연 앱이 아직 종료되지 않았습니다. 열려 있는 안내 창이 있으면 닫고, 잠시 뒤 다시 실행해 주세요.',
    en: 'The app is still closing. Close its open messages, if there are any, and start it again in a moment.',
  },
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
    const language = promptLanguage(application.locale);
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
    await quietly(() => dialogs.error(TITLE[language], failureText(code, language)));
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

function failureText(code: string, language: PromptLanguage): string {
  const cause = CAUSES[code] ?? UNKNOWN_CAUSE;
  return [MESSAGE[language], cause[language], '', CODE_LABEL[language] + code].join('\n');
}
