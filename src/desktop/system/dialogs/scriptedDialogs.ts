/*
 * Replaces real dialogs with ones that a controller answers from code. Opening a dialog records it
 * in `shown` and then takes a queued answer of its kind or waits for one. `answer` works from the
 * other side, so the two may come in either order. Each kind has its own queues, and both are
 * served oldest first.
 */
import type { Dialogs, MessageBox } from '../../contract.ts';
import type { OpenOptions, SaveOptions } from './dialogProgram.ts';

export interface DialogAnswers {
  open: string[] | string | null;
  save: string | null;
  /** The index or the label of a button. */
  message: number | string;
}

export type ShownDialog =
  | { kind: 'open'; options: Omit<OpenOptions, 'window'> }
  | { kind: 'save'; options: Omit<SaveOptions, 'window'> }
  | { kind: 'message'; options: Omit<MessageBox, 'window' | 'signal'> }
  | { kind: 'error'; options: { title: string; text: string } };

export interface ScriptedDialogs extends Dialogs {
  /** Answers the oldest open dialog of this kind, or the next one to open. */
  answer<Kind extends keyof DialogAnswers>(kind: Kind, value: DialogAnswers[Kind]): void;
  /** Every dialog so far, oldest first. */
  readonly shown: readonly ShownDialog[];
}

type Answers = { [Kind in keyof DialogAnswers]: DialogAnswers[Kind][] };
type Waiting = { [Kind in keyof DialogAnswers]: ((value: DialogAnswers[Kind] | undefined) => void)[] };

/** Dialogs for test runs, answered by a controller. A dialog without an answer is dismissed after `waitMs`. */
export function createScriptedDialogs({ waitMs = 30_000 }: { waitMs?: number } = {}): ScriptedDialogs {
  const shown: ShownDialog[] = [];
  const answers: Answers = { open: [], save: [], message: [] };
  const waiting: Waiting = { open: [], save: [], message: [] };

  function answered<Kind extends keyof DialogAnswers>(kind: Kind, signal?: AbortSignal) {
    return new Promise<DialogAnswers[Kind] | undefined>((resolve) => {
      // Checked before the queue, so that an aborted dialog doesn't use up an answer meant for the
      // next one.
      if (signal?.aborted) {
        resolve(undefined);
        return;
      }
      const ready = answers[kind].shift();
      // Null is a real answer that dismisses a dialog; only undefined means that the queue is
      // empty.
      if (ready !== undefined) {
        resolve(ready);
        return;
      }
      const dismiss = () => finish(undefined);
      const timer = setTimeout(dismiss, waitMs);
      // A waiting dialog alone must not keep the process running until the limit.
      timer.unref();
      signal?.addEventListener('abort', dismiss);
      waiting[kind].push(finish);

      function finish(value: DialogAnswers[Kind] | undefined) {
        clearTimeout(timer);
        signal?.removeEventListener('abort', dismiss);
        // An answer, the time limit and an abort all end here. Removing the entry keeps a later
        // answer from going to a dialog that is already finished.
        waiting[kind] = waiting[kind].filter((entry) => entry !== finish) as Waiting[Kind];
        resolve(value);
      }
    });
  }

  return {
    shown,
    answer(kind, value) {
      const [oldest] = waiting[kind];
      if (oldest) oldest(value);
      else answers[kind].push(value);
    },
    async open({ window: _, ...options }) {
      shown.push({ kind: 'open', options });
      const paths = await answered('open');
      // Accepts all three forms: "a" becomes ["a"], a list stays a list, and null or no answer
      // becomes [].
      return [paths ?? []].flat();
    },
    async save({ window: _, ...options }) {
      shown.push({ kind: 'save', options });
      return (await answered('save')) ?? null;
    },
    async message({ window: _, signal, ...options }) {
      shown.push({ kind: 'message', options });
      const pressed = await answered('message', signal);
      // A number is returned unchecked. A dismissal gives `cancelId`, or 0 without one, while an
      // unknown label throws below.
      if (typeof pressed !== 'string') return pressed ?? options.cancelId ?? 0;
      const position = options.buttons.indexOf(pressed);
      if (position === -1) throw new Error(`The box has no button "${pressed}", only ${options.buttons.join(', ')}`);
      return position;
    },
    async error(title, text) {
      shown.push({ kind: 'error', options: { title, text } });
    },
  };
}
