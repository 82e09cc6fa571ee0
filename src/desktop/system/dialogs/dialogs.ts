import { statSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, parse, resolve, sep } from 'node:path';
import type { AppWindow, Dialogs, MessageBox, Off } from '../../contract.ts';
import { type RunProgram, runProgram } from '../program.ts';
import type { DialogPlan, DialogProgram, OpenOptions, SaveOptions } from './dialogProgram.ts';
import { macPanels } from './macPanels.ts';
import { dialogTexts } from './pageDialogs.ts';
import { windowsForms } from './windowsForms.ts';
import { zenity } from './zenity.ts';

const PROGRAMS: Partial<Record<NodeJS.Platform, DialogProgram>> = { win32: windowsForms, darwin: macPanels };

/** A file name can have 255 bytes on Linux. A Korean letter has three. */
const MAX_NAME_BYTES = 240;

/** Creates the system's own dialogs, or those of `fallback` if the system has none. */
export function createDialogs({
  fallback,
  hold,
  getLocale = () => 'en',
  program = PROGRAMS[process.platform] ?? zenity,
  run = runProgram,
}: {
  fallback: Omit<Dialogs, 'error'>;
  /** Blocks the input of a window while its dialog is open. */
  hold?: (window: AppWindow) => Off;
  getLocale?: () => string;
  program?: DialogProgram;
  run?: RunProgram;
}): Dialogs {
  const texts = () => dialogTexts(getLocale());
  // A default name without a folder uses the folder of the last choice.
  let lastFolder = homedir();

  async function show<Answer>(plan: DialogPlan<Answer>, window?: AppWindow | null, closing?: AbortSignal) {
    // Closes the dialog when its caller no longer waits for the answer.
    const ending = new AbortController();
    const end = () => ending.abort();
    process.once('exit', end);
    const signal = closing ? AbortSignal.any([closing, ending.signal]) : ending.signal;
    const release = window && hold?.(window);
    try {
      const owner = window ? await program.captureOwner?.(run) : null;
      const running = run(plan.command, plan.args, { environment: plan.environment, signal });
      owner?.attach(plan.command).catch(() => {}); // The dialog still works if it can't be kept in front.
      const ended = await running;
      return ended ? plan.read(ended) : undefined;
    } finally {
      process.off('exit', end);
      release?.();
    }
  }

  /** Without a title, some systems show the name of the program that draws the dialog. */
  function placed<Options extends OpenOptions & SaveOptions>(title: string, options: Options): Options {
    const defaultPath = withValidName(resolve(lastFolder, options.defaultPath ?? ''));
    const isFolder = statSync(defaultPath, { throwIfNoEntry: false })?.isDirectory();
    const filters = options.filters?.map(({ name, extensions }) => ({ name: texts().fileType(name), extensions }));
    return {
      title,
      ...options,
      ...(filters && { filters }),
      defaultPath: isFolder ? join(defaultPath, sep) : defaultPath,
    };
  }

  function remember(path: string | null | undefined) {
    if (path) lastFolder = dirname(path);
  }

  return {
    async open(options) {
      const wanted = placed(options.folder ? texts().choose : texts().open, options);
      const paths = (await show(program.open(wanted), options.window)) ?? (await fallback.open(wanted));
      remember(paths[0]);
      return paths;
    },
    async save(options) {
      const wanted = placed(texts().save, options);
      const chosen = await show(program.save(wanted), options.window);
      const path = chosen === undefined ? await fallback.save(wanted) : chosen;
      remember(path);
      return path;
    },
    async message(options) {
      const { cancelId = 0, signal } = options;
      if (signal?.aborted) return cancelId;
      return (await show(program.message(options), options.window, signal)) ?? fallback.message(options);
    },
    async error(title, text) {
      const box: MessageBox = { type: 'error', title, message: text, buttons: ['OK'] };
      if ((await show(program.message(box))) === undefined) process.stderr.write(`${title}\n${text}\n`);
    },
  };
}

/** Shortens the proposed name of a file, because no dialog opens and no file can be saved with one that is too long. */
function withValidName(path: string): string {
  const { dir, base, name, ext } = parse(path);
  if (Buffer.byteLength(base) <= MAX_NAME_BYTES) return path;
  const kept = Buffer.from(name).subarray(0, MAX_NAME_BYTES - Buffer.byteLength(ext));
  // The last letter may be cut in half.
  return join(dir, kept.toString().replace(/\ufffd+$/, '') + ext);
}
