/*
 * Turns a script that shows one dialog into a full set of open, save and message dialogs. Each
 * call becomes a plan: the options travel to the script as JSON, and `read` later converts the
 * exit code and output into the answer.
 */
import { basename, dirname, sep } from 'node:path';
import type { DialogPlan, DialogProgram } from './dialogProgram.ts';

/**
 * A script that shows one dialog. It receives the request as data and writes a list, or null if the dialog was
 * dismissed.
 */
export interface DialogScript {
  launch(request: string): Pick<DialogPlan<unknown>, 'command' | 'args' | 'environment'>;
  /** Extracts the JSON text from the script's output. */
  decode(output: string): string;
}

export function scriptDialogs(script: DialogScript): DialogProgram {
  function plan<Item, Answer>(request: object, answer: (chosen: Item[] | null) => Answer): DialogPlan<Answer> {
    return {
      ...script.launch(JSON.stringify(request)),
      read({ exitCode, output }) {
        // No exit code counts as a dismissal. A failing code gives undefined instead, so callers
        // can tell a broken script from a user who cancelled.
        if (exitCode === null) return answer(null);
        return exitCode === 0 ? answer(JSON.parse(script.decode(output))) : undefined;
      },
    };
  }

  return {
    open: ({ title = '', buttonLabel, defaultPath, folder = false, multiple = false, filters = [] }) =>
      plan<string, string[]>(
        { kind: folder ? 'folder' : 'open', title, buttonLabel, ...place(defaultPath), multiple, filters },
        (paths) => paths ?? [],
      ),
    save: ({ title = '', buttonLabel, defaultPath, filters = [] }) =>
      plan<string, string | null>(
        { kind: 'save', title, buttonLabel, ...place(defaultPath), filters },
        (paths) => paths?.[0] ?? null,
      ),
    message: ({ type = 'info', title = '', message, detail = '', buttons, defaultId = 0, cancelId = 0 }) =>
      plan<number, number>(
        { kind: 'message', type, title, message, detail, buttons, defaultId, cancelId },
        (pressed) => pressed?.[0] ?? cancelId,
      ),
  };
}

/**
 * Only a trailing separator marks a folder; otherwise the last part becomes the suggested file
 * name.
 */
function place(defaultPath = '') {
  return defaultPath.endsWith(sep)
    ? { folder: defaultPath, name: '' }
    : { folder: dirname(defaultPath), name: basename(defaultPath) };
}
