/*
 * Translates dialog options into command lines for zenity and its exit codes and output back into
 * answers. Every plan sets the same environment, so that a dismissal has codes of its own. Each
 * `read` can thus return an empty answer for a dismissal and undefined for a failure. The owner
 * captured beforehand lets the dialog be kept in front of the window.
 */
import type { FileFilter } from '../../contract.ts';
import type { ProgramRun } from '../program.ts';
import type { DialogPlan, DialogProgram } from './dialogProgram.ts';
import { captureDialogOwner } from './windowOrder.ts';

const CANCELLED = 11;
const ESCAPED = 12;

/** Distinct exit codes for the answers: by default, zenity also exits with 1 if it has no display. */
const EXIT_CODES = { ZENITY_OK: '0', ZENITY_CANCEL: `${CANCELLED}`, ZENITY_ESC: `${ESCAPED}` };

/** Separates the paths in the output. An absolute path never contains two slashes in a row. */
const SEPARATOR = '//';

/** The dialogs of Linux desktops. */
export const zenity: DialogProgram = {
  captureOwner: captureDialogOwner,

  open({ title, defaultPath, folder, multiple, filters = [] }) {
    const kind = [...(folder ? ['--directory'] : []), ...(multiple ? ['--multiple', `--separator=${SEPARATOR}`] : [])];
    return plan(['--file-selection', ...kind, ...placed(title, defaultPath), ...filters.map(filterArgument)], (run) => {
      if (wasDismissed(run)) return [];
      if (run.exitCode !== 0) return undefined;
      const chosen = withoutLineEnd(run.output);
      // "/a/x///a/y" splits at the first two slashes into "/a/x" and "/a/y", because the third one
      // begins the next path.
      return multiple ? chosen.split(SEPARATOR) : [chosen];
    });
  },

  save({ title, defaultPath, filters = [] }) {
    const kind = ['--file-selection', '--save', '--confirm-overwrite'];
    return plan([...kind, ...placed(title, defaultPath), ...filters.map(filterArgument)], (run) => {
      if (wasDismissed(run)) return null;
      return run.exitCode === 0 ? withoutLineEnd(run.output) : undefined;
    });
  },

  message({ type = 'info', title = '', message, detail, buttons, defaultId = 0, cancelId = 0 }) {
    // The default button becomes zenity's OK button, and the others become extra buttons in their
    // given order.
    const others = buttons.filter((_, index) => index !== defaultId);
    const args = [
      `--${type === 'question' ? 'info' : type}`,
      '--no-markup',
      '--width=420',
      `--title=${title}`,
      `--text=${detail ? `${message}\n\n${detail}` : message}`,
      `--ok-label=${buttons[defaultId] ?? 'OK'}`,
      ...others.map((label) => `--extra-button=${label}`),
    ];
    return plan(args, (run) => {
      // Checked before the exit code, because an extra button prints its label but exits with 1.
      // With Save, Discard and Cancel and default 0, Discard prints its label and gives 1, whereas
      // Save prints nothing, exits with 0 and gives `defaultId`. Of equal labels, the first one
      // wins.
      const pressed = buttons.indexOf(withoutLineEnd(run.output));
      if (pressed !== -1) return pressed;
      if (wasDismissed(run)) return cancelId;
      return run.exitCode === 0 ? defaultId : undefined;
    });
  },
};

function plan<Answer>(args: string[], read: DialogPlan<Answer>['read']): DialogPlan<Answer> {
  return { command: 'zenity', args, environment: EXIT_CODES, read };
}

/** The user closed the dialog, or an abort ended it. */
function wasDismissed({ exitCode }: ProgramRun) {
  return exitCode === CANCELLED || exitCode === ESCAPED || exitCode === null;
}

function placed(title: string | undefined, defaultPath: string | undefined) {
  return [...(title ? [`--title=${title}`] : []), ...(defaultPath ? [`--filename=${defaultPath}`] : [])];
}

/** Returns a filter such as "Images | *.[pP][nN][gG]", because zenity's patterns are case-sensitive. */
function filterArgument({ name, extensions }: FileFilter) {
  const patterns = extensions.map((extension) =>
    extension === '*' ? '*' : `*.${extension.replace(/[a-z]/gi, (c) => `[${c.toLowerCase()}${c.toUpperCase()}]`)}`,
  );
  // A vertical bar separates the name from the patterns, so the name itself must not contain one.
  return `--file-filter=${name.replaceAll('|', ' ')} | ${patterns.join(' ')}`;
}

function withoutLineEnd(output: string) {
  // Removes only the line end that zenity adds, since spaces or further line ends may belong to
  // the file name.
  return output.replace(/\n$/, '');
}
