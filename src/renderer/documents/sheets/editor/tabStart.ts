/**
 * After a row was entered with the Tab key, Enter leads to the start of the next row. The editor remembers the start of
 * the row even if the user clicks elsewhere. Enter would then lead back there, and the next text would replace a cell of
 * the old row. It also forgets the start if the user chooses cells for a formula with the arrow keys.
 */
import {
  type ISelectionWithStyle,
  KeyCode,
  MoveSelectionEnterAndTabCommand,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core';
import { Direction, type IAccessor, ICommandService, type Injector } from '@univerjs/presets';

/** The service of the editor that remembers the start. It is not public. */
interface StartMemory {
  getCurrentBySearch(key: object): unknown;
  addOrUpdate(start: RowStart): void;
  dispose(): void;
}

interface RowStart {
  unitId: string;
  sheetId: string;
  keycode: KeyCode;
  selection: ISelectionWithStyle;
}

export function forgetOldTabStarts(injector: Injector): void {
  const selections = injector.get(SheetsSelectionsService);
  const commands = injector.get(ICommandService);
  const { id, type, handler } = MoveSelectionEnterAndTabCommand;
  /** The cell to which the last Tab key led. */
  let reached: string | null = null;
  let start: RowStart | null = null;

  function selectedCell(): string | null {
    const { primary } = selections.getCurrentLastSelection() ?? {};
    const sheetId = selections.currentSelectionParam?.sheetId;
    return primary ? [sheetId, primary.actualRow, primary.actualColumn].join() : null;
  }

  function startHere(): RowStart | null {
    const { unitId, sheetId } = selections.currentSelectionParam ?? {};
    const selection = selections.getCurrentLastSelection();
    if (!unitId || !sheetId || !selection) return null;
    return { unitId, sheetId, keycode: KeyCode.TAB, selection: structuredClone(selection) as ISelectionWithStyle };
  }

  commands.unregisterCommand(id);
  commands.registerCommand({
    id,
    type,
    async handler(accessor: IAccessor, params: Parameters<typeof handler>[1]) {
      const isSameRow = reached !== null && reached === selectedCell();
      if (!isSameRow) start = null;
      const restored = withStart(accessor, start);
      if (params?.keycode === KeyCode.TAB && params.direction === Direction.RIGHT) start ??= startHere();
      const result = await handler(restored, params);
      reached = params?.keycode === KeyCode.TAB ? selectedCell() : null;
      return result;
    },
  });
}

function withStart(accessor: IAccessor, start: RowStart | null): IAccessor {
  return {
    ...accessor,
    get: ((...request: Parameters<IAccessor['get']>) => {
      const service = accessor.get(...request) as unknown;
      if (isStartMemory(service)) {
        service.dispose();
        if (start) service.addOrUpdate(start);
      }
      return service;
    }) as IAccessor['get'],
  };
}

function isStartMemory(service: unknown): service is StartMemory {
  return typeof service === 'object' && service !== null && 'getCurrentBySearch' in service && 'dispose' in service;
}
