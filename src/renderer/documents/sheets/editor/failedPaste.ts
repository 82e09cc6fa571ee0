/**
 * Tells the user when pasting fails. The editor only writes the error to the console, so that copied prices could be missing
 * in a total without anybody noticing.
 */
import { SheetPasteCommand, SheetPasteShortKeyCommand } from '@univerjs/preset-sheets-core';
import { ICommandService, type IExecutionOptions, type Injector } from '@univerjs/presets';

/** The last one changes how cells were pasted. */
const PASTE_COMMANDS = [SheetPasteCommand.id, SheetPasteShortKeyCommand.id, 'sheet.command.optional-paste'];

export function reportFailedPaste(injector: Injector, onFailed: () => void): void {
  const commands = injector.get(ICommandService);
  const execute = commands.executeCommand.bind(commands);
  commands.executeCommand = <P extends object, R>(id: string, params?: P, options?: IExecutionOptions) => {
    const result = execute<P, R>(id, params, options);
    if (!PASTE_COMMANDS.includes(id)) return result;
    return result.catch((error: unknown) => {
      onFailed();
      throw error;
    });
  };
}
