/**
 * Lets the process that started a test run control what pages can't reach: system dialogs, opened files and addresses,
 * and windows.
 */
import type { Off, Windows } from './contract.ts';
import type { DialogAnswers, ScriptedDialogs, ShownDialog } from './system/dialogs/scriptedDialogs.ts';
import type { ExternalTarget } from './system/shell.ts';

export type ControlRequest = { id: number } & (
  | { kind: 'answer-dialog'; dialog: keyof DialogAnswers; value: DialogAnswers[keyof DialogAnswers] }
  | { kind: 'dialogs' | 'opened' | 'windows' | 'quit' }
);

export interface ControlledWindow {
  url: string;
  visible: boolean;
}

export type ControlMessage =
  /** The first line of the file contains the browser's debugging port, the second a path. */
  | { kind: 'started'; debuggingPortFile: string }
  | { id: number; answer: readonly ShownDialog[] | readonly ExternalTarget[] | ControlledWindow[] | null };

export function serveTestControl({
  dialogs,
  shell,
  windows,
  quit,
  exit,
  channel = process,
}: {
  dialogs: ScriptedDialogs;
  shell: { readonly opened: readonly ExternalTarget[] };
  windows: Pick<Windows, 'all'>;
  quit(): void;
  exit(): void;
  channel?: Pick<NodeJS.Process, 'on' | 'off' | 'send'>;
}): { tellStarted(debuggingPortFile: string): void; stop: Off } {
  const tell = (message: ControlMessage) => channel.send?.(message);

  function answer(request: ControlRequest) {
    switch (request.kind) {
      case 'answer-dialog':
        dialogs.answer(request.dialog, request.value as never);
        return null;
      case 'dialogs':
        return dialogs.shown;
      case 'opened':
        return shell.opened;
      case 'windows':
        return windows.all().map(({ page, visible }) => ({ url: page.url, visible }));
      case 'quit':
        quit();
        return null;
    }
  }

  const receive = (request: ControlRequest) => tell({ id: request.id, answer: answer(request) });
  channel.on('message', receive);
  // Without this, the program would keep running after its test run was aborted.
  channel.on('disconnect', exit);
  // After a crash, the program has started itself again, and no test process could end it.
  if (!channel.send) exit();
  return {
    tellStarted: (debuggingPortFile) => tell({ kind: 'started', debuggingPortFile }),
    stop() {
      channel.off('message', receive);
      channel.off('disconnect', exit);
    },
  };
}
