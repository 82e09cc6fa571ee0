/**
 * After a row was entered with the Tab key, Enter leads to the start of the next row. The editor remembers the start of
 * the row even if the user clicks elsewhere. Enter would then lead back there, and the next text would replace a cell of
 * the old row.
 */
import { KeyCode, MoveSelectionEnterAndTabCommand, SheetsSelectionsService } from '@univerjs/preset-sheets-core';
import { type IAccessor, ICommandService, type Injector } from '@univerjs/presets';

/** The service of the editor that remembers the start. It is not public. */
interface StartMemory {
  getCurrentBySearch(key: object): unknown;
  dispose(): void;
}

export function forgetOldTabStarts(injector: Injector): void {
  const selections = injector.get(SheetsSelectionsService);
  const commands = injector.get(ICommandService);
  const { id, type, handler } = MoveSelectionEnterAndTabCommand;
  /** The cell to which the last Tab key led. */
  let reached: string | null = null;

  function selectedCell(): string | null {
    const { primary } = selections.getCurrentLastSelection() ?? {};
    const sheetId = selections.currentSelectionParam?.sheetId;
    return primary ? [sheetId, primary.actualRow, primary.actualColumn].join() : null;
  }

  commands.unregisterCommand(id);
  commands.registerCommand({
    id,
    type,
    async handler(accessor: IAccessor, params: Parameters<typeof handler>[1]) {
      const isSameRow = reached !== null && reached === selectedCell();
      const result = await handler(isSameRow ? accessor : withoutStart(accessor), params);
      reached = params?.keycode === KeyCode.TAB ? selectedCell() : null;
      return result;
    },
  });
}

function withoutStart(accessor: IAccessor): IAccessor {
  return {
    ...accessor,
    get: ((...request: Parameters<IAccessor['get']>) => {
      const service = accessor.get(...request) as unknown;
      if (isStartMemory(service)) service.dispose();
      return service;
    }) as IAccessor['get'],
  };
}

function isStartMemory(service: unknown): service is StartMemory {
  return typeof service === 'object' && service !== null && 'getCurrentBySearch' in service && 'dispose' in service;
}
