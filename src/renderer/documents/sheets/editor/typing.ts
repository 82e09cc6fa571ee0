/**
 * What keys and clicks do while the user types into cells. As in every spreadsheet program, it follows from four states:
 *
 * - ready: arrow keys and clicks select a cell.
 * - entering, from the first letter on: they finish the cell first.
 * - editing, after F2, a double-click or a click into the formula bar: arrow keys move the caret, and clicks finish the cell.
 * - choosing, after an operator or bracket in a formula: arrow keys and clicks choose a cell for it. The next letter ends this.
 *
 * Enter and Tab finish the cell in each state, and lead on from it.
 */
import {
  CopySheetCommand,
  DeviceInputEventType,
  DocSelectionManagerService,
  ExpandSelectionCommand,
  getPrimaryForRange,
  IEditorBridgeService,
  IEditorService,
  InsertColCommand,
  InsertFunctionOperation,
  InsertRowCommand,
  IRefSelectionsService,
  IShortcutService,
  KeyCode,
  MoveSelectionCommand,
  MoveSelectionEnterAndTabCommand,
  REF_SELECTIONS_ENABLED,
  ReplaceTextRunsCommand,
  SetCellEditVisibleArrowOperation,
  SetCellEditVisibleOperation,
  SheetCopyDownCommand,
  SheetCopyRightCommand,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core';
import { SortRangeCommand } from '@univerjs/preset-sheets-sort';
import { Direction, type FUniver, IContextService, type Injector, type IRange, Rectangle } from '@univerjs/presets';
import { flushSync } from 'react-dom';

const FIRST_CELL: IRange = { startRow: 0, startColumn: 0, endRow: 0, endColumn: 0 };
const [ADDED_ROWS, ADDED_COLUMNS] = [100, 10];
/** The caret ("|") is after an operator or bracket, and not before something that a chosen cell would join. */
const AWAITS_CELL = /^=(?:(?:[^"]|"[^"]*")*[=(,:+\-*/^&<>!])?\s*\|(?:$|[),])/;
const ARROWS = {
  [Direction.UP]: KeyCode.ARROW_UP,
  [Direction.RIGHT]: KeyCode.ARROW_RIGHT,
  [Direction.DOWN]: KeyCode.ARROW_DOWN,
  [Direction.LEFT]: KeyCode.ARROW_LEFT,
};

export function followTyping(api: FUniver, injector: Injector): void {
  leadOnFromCell(api);
  keepSelection(api);
  followOpenCell(api, injector);
}

/**
 * The editor tells all states apart, except that it is also "choosing" after a typed reference: an arrow key or a click after
 * "=B1*C1" would replace C1.
 */
function followOpenCell(api: FUniver, injector: Injector): void {
  const bridge = injector.get(IEditorBridgeService);
  const context = injector.get(IContextService);
  const editors = injector.get(IEditorService);
  const shortcuts = injector.get(IShortcutService);
  const typedText = () => editors.getFocusEditor()?.getDocumentDataModel()?.getPlainText() ?? '';

  /** The formula right after a cell was chosen for it. */
  let chosen = '';
  /** The text right after an arrow key has moved the caret. On its way through "=TODAY()", the next one chooses no cell. */
  let passed = '';
  function isChoosing(): boolean {
    const text = typedText();
    const caret = editors.getFocusEditor()?.getSelectionRanges()[0]?.startOffset ?? text.length;
    const awaitsCell = AWAITS_CELL.test(`${text.slice(0, caret)}|${text.slice(caret)}`);
    return text !== passed && (text === chosen || awaitsCell);
  }

  function setChoosing(isChoosing: boolean): void {
    if (context.getContextValue(REF_SELECTIONS_ENABLED) !== isChoosing)
      context.setContextValue(REF_SELECTIONS_ENABLED, isChoosing);
    if (bridge.isForceKeepVisible() === isChoosing) return;
    if (isChoosing) bridge.enableForceKeepVisible();
    else bridge.disableForceKeepVisible();
  }

  let previousText = '';
  const update = () =>
    queueMicrotask(() => {
      if (!bridge.isVisible().visible) return;
      const text = typedText();
      if (text !== previousText) closeFunctions();
      if (text !== chosen) chosen = '';
      previousText = text;
      setChoosing(isChoosing());
    });
  injector.get(DocSelectionManagerService).textSelection$.subscribe(update);
  context.subscribeContextValue$(REF_SELECTIONS_ENABLED).subscribe(update);
  bridge.forceKeepVisible$.subscribe(update);

  /** The list of functions is 300 ms late. After "=B2*C2", the Enter key would replace C2 with the first function in "C". */
  function closeFunctions(): void {
    const close = shortcuts
      .getAllShortcuts()
      .find(({ id, binding }) => binding === KeyCode.ESC && id.includes('search_function'));
    // Don't wait until React renders: the next key can be faster.
    if (close) flushSync(() => void api.syncExecuteCommand(close.id, close.staticParameters));
  }

  api.addEvent(api.Event.BeforeCommandExecute, (command) => {
    const { id, params } = command;
    // The editor writes chosen cells with the command that also colors the text.
    if (id === ReplaceTextRunsCommand.id && params.body.dataStream !== typedText() && isChoosing())
      chosen = params.body.dataStream;
    // The sum button would replace the open text.
    if (id === InsertFunctionOperation.id && bridge.isVisible().visible && typedText()) command.cancel = true;
    if (id === SetCellEditVisibleArrowOperation.id) passed = typedText();
    if (id === SetCellEditVisibleOperation.id) {
      // Choosing the same cell twice can be a double-click. The editor would then consider the formula as unchanged.
      command.cancel = params.visible && bridge.isVisible().visible;
      if (!params.visible) {
        chosen = '';
        returnToCell();
        setChoosing(false);
        // The sum button would open the cell for editing, and the next arrow key move the caret.
      } else if (params.eventType === DeviceInputEventType.Dblclick && !params.pointerPosition)
        params.eventType = DeviceInputEventType.Keyboard;
    }
    const isExpansion = id === ExpandSelectionCommand.id;
    if (params?.extra !== 'formula-editor' || !(isExpansion || id === MoveSelectionCommand.id)) return;
    if (isChoosing()) {
      // Otherwise, the editor would also select the chosen cell, and continue there when the formula is finished.
      params.fromCurrentSelection = false;
      if (typedText() !== chosen) chooseFromSelection();
    } else {
      command.cancel = true;
      const keycode = ARROWS[params.direction as Direction];
      const key = { visible: false, eventType: DeviceInputEventType.Keyboard, keycode, isShift: isExpansion };
      void api.executeCommand(SetCellEditVisibleArrowOperation.id, key);
    }
  });

  /** From a tab of which a cell was chosen. The editor would return too late, and lose the first letters of the next text. */
  function returnToCell(): void {
    const workbook = api.getActiveWorkbook();
    const sheetId = bridge.getEditCellState()?.sheetId;
    if (!sheetId || workbook?.getActiveSheet().getSheetId() === sheetId) return;
    bridge.enableForceKeepVisible();
    workbook?.setActiveSheet(sheetId);
  }

  /** After "=B1*", the arrow keys would lead on from B1. */
  function chooseFromSelection(): void {
    const workbook = api.getActiveWorkbook();
    const range = workbook?.getActiveSheet().getSelection()?.getCurrentCell();
    if (!workbook || !range) return;
    const start = { range, primary: range, style: null };
    injector
      .get(IRefSelectionsService)
      .setSelections(workbook.getId(), workbook.getActiveSheet().getSheetId(), [start]);
  }

  // After a cell of another tab was chosen, the editor would ignore what is typed, unless this tab has a selected cell.
  api.addEvent(api.Event.ActiveSheetChanged, ({ workbook, activeSheet }) => {
    if (activeSheet.getSelection()?.getCurrentCell()) return;
    const first = { range: FIRST_CELL, primary: getPrimaryForRange(FIRST_CELL, activeSheet.getSheet()), style: null };
    injector.get(SheetsSelectionsService).setSelections(workbook.getId(), activeSheet.getSheetId(), [first]);
  });
}

/**
 * After a row was entered with Tab, Enter leads to the start of the next one. The editor remembers the start even if the user
 * clicks elsewhere, and Enter would lead back to the old row. In the last row, the next text would replace the old one.
 */
function leadOnFromCell(api: FUniver): void {
  let startColumn = 0;
  let reached = '';
  api.addEvent(api.Event.BeforeCommandExecute, (command) => {
    const isEntry = command.id === MoveSelectionEnterAndTabCommand.id;
    if (!isEntry && (command.id !== MoveSelectionCommand.id || command.params.extra)) return;
    const sheet = api.getActiveWorkbook()?.getActiveSheet();
    let cell = sheet?.getActiveRange();
    if (!sheet || !cell) return;
    const { direction, keycode } = command.params;
    // From several cells, an arrow key would lead to the cell after all of them, for example to their total.
    const current = sheet.getSelection()?.getCurrentCell();
    if (!isEntry && current && !Rectangle.equals(current, cell.getRange())) {
      cell = sheet.getRange(current);
      cell.activate();
    }
    const [row, column] = [cell.getRow(), cell.getColumn()];
    if (direction === Direction.DOWN && cell.getLastRow() === sheet.getMaxRows() - 1 && !cell.isBlank())
      sheet.setRowCount(sheet.getMaxRows() + ADDED_ROWS);
    if (direction === Direction.RIGHT && cell.getLastColumn() === sheet.getMaxColumns() - 1 && !cell.isBlank())
      sheet.setColumnCount(sheet.getMaxColumns() + ADDED_COLUMNS);
    if (!isEntry) return;
    const isSameRow = reached === [sheet.getSheetId(), row, column].join();
    if (keycode === KeyCode.TAB) {
      // Below a name that is merged over several rows, the next item would replace it.
      const next = direction === Direction.RIGHT ? cell.getLastColumn() + 1 : column - 1;
      const isGroup = cell.isMerged() && cell.getHeight() > 1;
      if (!isSameRow) startColumn = isGroup || direction === Direction.LEFT ? next : column;
      reached = [sheet.getSheetId(), row, next].join();
    } else if (direction === Direction.DOWN && (cell.isMerged() || (cell.getHeight() === 1 && cell.getWidth() === 1))) {
      command.cancel = true;
      const start = isSameRow ? sheet.getRange(row, startColumn) : cell;
      start.activate();
      void api.executeCommand(MoveSelectionCommand.id, { direction });
    }
  });
}

/**
 * What is typed after these commands belongs into the selected cell. The editor would select the whole table that was sorted, the
 * source of a copy, the first cell of a copied tab, or the whole new row or column. The next text would replace another one.
 */
function keepSelection(api: FUniver): void {
  const copies: readonly string[] = [SheetCopyDownCommand.id, SheetCopyRightCommand.id, CopySheetCommand.id];
  // The commands of the menus only differ in their ends.
  const isSort = (id: string) => id.startsWith(`${SortRangeCommand.id}-`);
  const isInsertion = (id: string) => id === InsertRowCommand.id || id === InsertColCommand.id;
  let selected: IRange | undefined;
  api.addEvent(api.Event.BeforeCommandExecute, ({ id }) => {
    if (copies.includes(id) || isSort(id) || isInsertion(id))
      selected = api.getActiveWorkbook()?.getActiveRange()?.getRange();
  });
  api.addEvent(api.Event.CommandExecuted, ({ id, params }) => {
    const sheet = api.getActiveWorkbook()?.getActiveSheet();
    if (!sheet || !selected) return;
    if (copies.includes(id) || isSort(id)) sheet.getRange(selected).activate();
    if (!isInsertion(id)) return;
    const { startRow, endRow, startColumn, endColumn } = params.range;
    const added = id === InsertRowCommand.id ? { startRow, endRow } : { startColumn, endColumn };
    sheet.getRange({ ...selected, ...added }).activate();
  });
}
