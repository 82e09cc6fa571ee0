/** Lets the user end a running program that doesn't respond. Otherwise, only the system's task manager could help. */
import type { Application, Dialogs } from '../../desktop/contract.ts';
import { type PromptText, promptLanguage } from '../../shared/constants/closePromptTexts.ts';
import { codeOf } from '../../shared/errors/codedError.ts';

const MESSAGE: PromptText = {
  ko: '이미 실행 중인 앱이 응답하지 않습니다.',
  en: 'The app is already running but does not respond.',
};
const DETAIL: PromptText = {
  ko: '잠시 기다리면 다시 응답할 수도 있습니다. 강제로 종료하면 마지막으로 저장한 뒤의 변경은 사라질 수 있습니다.',
  en: 'It may respond again if you wait. If you force it to quit, changes since the last save can be lost.',
};
const CANCEL: PromptText = { ko: '취소', en: 'Cancel' };
const FORCE_QUIT: PromptText = { ko: '강제 종료 후 다시 시작', en: 'Force quit and restart' };

/** Does the same as `application.takeInstanceLock`, but asks the user if the running program doesn't respond. */
export async function takeInstanceLock({
  application,
  dialogs,
  endProcess = forceQuit,
}: {
  application: Pick<Application, 'locale' | 'takeInstanceLock'>;
  dialogs: Pick<Dialogs, 'message'>;
  endProcess?: (id: number) => void;
}): Promise<boolean> {
  let agreedId: number | null = null;
  for (;;) {
    try {
      return await application.takeInstanceLock();
    } catch (error) {
      const { pid } = error as { pid?: number | null };
      if (codeOf(error) !== 'program_not_responding' || !pid) throw error;
      if (pid === agreedId) {
        endProcess(pid);
        agreedId = null;
        continue;
      }
      const language = promptLanguage(application.locale);
      const buttons = [CANCEL[language], FORCE_QUIT[language]];
      const box = { type: 'warning', title: 'Tarvexbrd', defaultId: 0, cancelId: 0, buttons } as const;
      const question = { ...box, message: MESSAGE[language], detail: DETAIL[language] };
      // Without dialogs of the system, none can be shown before the browser has started.
      const pressed = await dialogs.message(question).catch(() => Promise.reject(error));
      if (pressed !== 1) return false;
      // Check again first: the program may have recovered while the dialog was open. If it has ended, another process may
      // have its id.
      agreedId = pid;
    }
  }
}

function forceQuit(id: number): void {
  try {
    process.kill(id, 'SIGKILL');
  } catch (error) {
    // The program may have ended while the dialog was open.
    if (codeOf(error) !== 'ESRCH') throw error;
  }
}
