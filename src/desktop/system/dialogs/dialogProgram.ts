import type { Dialogs, MessageBox } from '../../contract.ts';
import type { ProgramRun, RunProgram } from '../program.ts';
import type { DialogOwner } from './windowOrder.ts';

export type OpenOptions = Parameters<Dialogs['open']>[0];
export type SaveOptions = Parameters<Dialogs['save']>[0];

/** Describes how a system program shows one dialog. Texts are passed as data, never as part of a script. */
export interface DialogPlan<Answer> {
  command: string;
  args: string[];
  environment?: Record<string, string>;
  /** Returns undefined if the dialog was not shown. */
  read(run: ProgramRun): Answer | undefined;
}

/** A default path that ends with a separator is a folder; any other is a file in a folder. */
export interface DialogProgram {
  /** For systems that don't keep the dialog in front of our window by themselves. */
  captureOwner?(run: RunProgram): Promise<DialogOwner | null>;
  open(options: OpenOptions): DialogPlan<string[]>;
  save(options: SaveOptions): DialogPlan<string | null>;
  message(options: MessageBox): DialogPlan<number>;
}
