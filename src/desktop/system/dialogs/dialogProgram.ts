import type { Dialogs, MessageBox } from '../../contract.ts';
import type { ProgramRun, RunProgram } from '../program.ts';
import type { DialogBond } from './windowOrder.ts';

export type OpenOptions = Parameters<Dialogs['open']>[0];
export type SaveOptions = Parameters<Dialogs['save']>[0];

/** How one dialog is shown by a program of the system. Texts go as data, never as part of a script. */
export interface DialogPlan<Answer> {
  command: string;
  args: string[];
  environment?: Record<string, string>;
  /** Undefined: the dialog was not shown. */
  read(run: ProgramRun): Answer | undefined;
}

/** A default path that ends with a separator names a folder, any other a file in one. */
export interface DialogProgram {
  /** For a system that doesn't keep the dialog in front of our window by itself. */
  bond?(run: RunProgram): Promise<DialogBond | null>;
  open(options: OpenOptions): DialogPlan<string[]>;
  save(options: SaveOptions): DialogPlan<string | null>;
  message(options: MessageBox): DialogPlan<number>;
}
