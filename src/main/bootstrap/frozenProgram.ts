/** Lets the user end a running program that doesn't respond. Otherwise, only the system's task manager could help. */
import type { Application, Dialogs } from '../../desktop/contract.ts';
import { codeOf } from '../../shared/errors/codedError.ts';
import { mainTexts } from '../locales/index.ts';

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
      const { cancel, frozen } = mainTexts(application.locale);
      const buttons = [cancel, frozen.forceQuit];
      const box = { type: 'warning', title: 'Tarvexbrd', defaultId: 0, cancelId: 0, buttons } as const;
      const question = { ...box, message: frozen.message, detail: frozen.detail };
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
