/**
 * Keeps the selected cell if the user has moved on since pasting. The editor first reads the clipboard, which takes a
 * while, and then selects the pasted cells. The next text would replace one of them.
 */
import {
  type ISelectionWithStyle,
  type ISetSelectionsOperationParams,
  type ISheetRangeLocation,
  SetSelectionsOperation,
  SheetPasteShortKeyCommand,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core';
import { ICommandService, type Injector, Rectangle } from '@univerjs/presets';

/** A paste that is refused, for example while a colleague edits the sheet, sends no event at its end. */
const LONGEST_PASTE_MS = 200;

export function keepSelectionAfterPaste(injector: Injector): void {
  const selections = injector.get(SheetsSelectionsService);
  const commands = injector.get(ICommandService);
  let left: ISheetRangeLocation | null = null;

  commands.beforeCommandExecuted(({ id, params }) => {
    if (id === SheetPasteShortKeyCommand.id) {
      const { target } = params as { target?: ISheetRangeLocation };
      const selected = selections.getCurrentLastSelection()?.range;
      left = target && selected && !Rectangle.equals(selected, target.range) ? target : null;
      setTimeout(() => {
        left = null;
      }, LONGEST_PASTE_MS);
    }
    const change = params as ISetSelectionsOperationParams;
    if (id === SetSelectionsOperation.id && left)
      change.selections = structuredClone(selections.getCurrentSelections()) as ISelectionWithStyle[];
  });
  commands.onCommandExecuted(({ id }) => {
    if (id === SheetPasteShortKeyCommand.id) left = null;
  });
}
