/**
 * Keeps the selection when Ctrl+D or Ctrl+R copies the cells above or to the left into it. The editor would also select the
 * copied cells, and the next words that are typed would replace them.
 */
import {
  SetSelectionsOperation,
  SheetCopyDownCommand,
  SheetCopyRightCommand,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core';
import { ICommandService, type Injector } from '@univerjs/presets';

export function keepSelectionAfterCopyKeys(injector: Injector): void {
  const service = injector.get(SheetsSelectionsService);
  const commands = injector.get(ICommandService);
  for (const { id, type, handler } of [SheetCopyDownCommand, SheetCopyRightCommand]) {
    commands.unregisterCommand(id);
    commands.registerCommand({
      id,
      type,
      async handler(accessor) {
        const { unitId, sheetId: subUnitId } = service.currentSelectionParam ?? {};
        const selections = service.getCurrentSelections();
        const isCopied = await handler(accessor);
        if (isCopied) commands.syncExecuteCommand(SetSelectionsOperation.id, { unitId, subUnitId, selections });
        return isCopied;
      },
    });
  }
}
