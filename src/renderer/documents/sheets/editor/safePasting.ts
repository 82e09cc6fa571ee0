/** Pasted and filled cells keep the values that the user has seen. Each part corrects one behavior of the editor. */
import {
  AUTO_FILL_APPLY_TYPE,
  FORMULA_CLIPBOARD_MIME_TYPE,
  IAutoFillService,
  type IPasteHookKeyType,
  type ISetRangeValuesMutationParams,
  ISheetClipboardService,
  PREDEFINED_HOOK_NAME_PASTE,
  SetRangeValuesMutation,
  SheetPasteCommand,
  SheetPasteShortKeyCommand,
} from '@univerjs/preset-sheets-core';
import { CellValueType, Direction, type FUniver, type Injector, ObjectMatrix } from '@univerjs/presets';

export function keepPastedCells(api: FUniver, injector: Injector): void {
  api.addEvent(api.Event.BeforeCommandExecute, (command) => {
    const { id, params, options } = command;
    if (id === SheetPasteCommand.id && !api.getActiveWorkbook()?.isCellEditing()) {
      command.cancel = true;
      void pasteAsWithKeys(api, injector, params?.value);
    }
    // The editor would join the lines of a website, so that "3" and "45,000" become 345,000. Plain text keeps them apart.
    if (id === SheetPasteShortKeyCommand.id && !isOnlyTable(params.htmlContent)) params.htmlContent = undefined;

    // Empty cells of a pasted table would be empty texts, and formulas with them errors.
    if (id !== SetRangeValuesMutation.id || options?.applyFormulaCalculationResult) return;
    new ObjectMatrix((params as ISetRangeValuesMutationParams).cellValue).forValue((_row, _column, cell) => {
      if (cell?.v === '' && !cell.f && !cell.si && cell.t !== CellValueType.FORCE_STRING) cell.v = null;
    });
  });

  // When a row such as "Door, 1, EA, 45,000" is filled down, the numbers would count up.
  injector.get(IAutoFillService).addHook({
    id: 'copy-rows',
    onBeforeFillData: ({ source: { rows, cols } }, direction) => {
      const isSideways = direction === Direction.LEFT || direction === Direction.RIGHT;
      const [length, width] = isSideways ? [cols.length, rows.length] : [rows.length, cols.length];
      return length === 1 && width > 1 ? AUTO_FILL_APPLY_TYPE.COPY : undefined;
    },
  });
}

function isOnlyTable(html: string): boolean {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  const hasTable = body.querySelector('table') !== null;
  // Some spreadsheet programs put styles next to the table.
  for (const element of body.querySelectorAll('table, style')) element.remove();
  return hasTable && !body.textContent.trim();
}

/** The menu reads the clipboard in another way than Ctrl+V. It can also paste only a part of each cell, such as its value. */
async function pasteAsWithKeys(api: FUniver, injector: Injector, part?: string): Promise<void> {
  const [item] = await navigator.clipboard.read();
  const read = async (type: string) => (item?.types.includes(type) ? (await item.getType(type)).text() : undefined);
  const copied = {
    htmlContent: await read('text/html'),
    textContent: await read('text/plain'),
    formulaClipboardPayload: await read(FORMULA_CLIPBOARD_MIME_TYPE),
  };
  const clipboard = injector.get(ISheetClipboardService);
  // A text without cells has no parts. The editor would paste those of the cells before it.
  clipboard.disposePasteOptionsCache();
  await api.executeCommand(SheetPasteShortKeyCommand.id, copied);
  const parts = Object.keys(PREDEFINED_HOOK_NAME_PASTE) as IPasteHookKeyType[];
  const chosen = parts.find((key) => PREDEFINED_HOOK_NAME_PASTE[key] === part);
  if (chosen) clipboard.rePasteWithPasteType(chosen);
}
