/**
 * Lets a click on the header of a row or column select only that one. If it was part of a larger selection, the editor would
 * keep all of it, because the user could begin to drag it, and the next key would delete all selected rows.
 */
import {
  getPrimaryForRange,
  HeaderMoveRenderController,
  REF_SELECTIONS_ENABLED,
  SetSelectionsOperation,
} from '@univerjs/preset-sheets-core';
import { type ICommandService, type IContextService, RANGE_TYPE, type Worksheet } from '@univerjs/presets';

/** The part of the editor that drags rows and columns by their headers. It is not public. */
interface HeaderDragging {
  _context: { unitId: string };
  _contextService: IContextService;
  _commandService: ICommandService;
  _sheetSkeletonManagerService: { getCurrentParam(): { skeleton: { worksheet: Worksheet } } | null };
  _changeFromRow: number;
  _changeFromColumn: number;
  /** -1 if the mouse wasn't moved to another place. */
  _changeToRow: number;
  _changeToColumn: number;
  _onPointerDown?: (event: PointerEvent, state: object, type: RANGE_TYPE) => void;
  _onPointerUp?: (type: RANGE_TYPE) => void;
}

/** Changes the editor's own class, so call it only once. */
export function selectClickedHeaders(): void {
  const dragging = HeaderMoveRenderController.prototype as unknown as HeaderDragging;
  const { _onPointerDown: press, _onPointerUp: release } = dragging;
  // If an update of the editor removes these functions, headers only work as before.
  if (!press || !release) return;
  let extendsSelection = false;
  dragging._onPointerDown = function (event, state, type) {
    // Otherwise, choosing the rows of a formula would also move the one in which it is typed.
    if (this._contextService.getContextValue(REF_SELECTIONS_ENABLED)) return;
    extendsSelection = event.ctrlKey || event.metaKey || event.shiftKey;
    press.call(this, event, state, type);
  };
  dragging._onPointerUp = function (type) {
    const [clicked, target] =
      type === RANGE_TYPE.ROW
        ? [this._changeFromRow, this._changeToRow]
        : [this._changeFromColumn, this._changeToColumn];
    release.call(this, type);
    const sheet = this._sheetSkeletonManagerService.getCurrentParam()?.skeleton.worksheet;
    if (!sheet || extendsSelection || (target !== -1 && target !== clicked)) return;
    const range =
      type === RANGE_TYPE.ROW
        ? { startRow: clicked, endRow: clicked, startColumn: 0, endColumn: sheet.getColumnCount() - 1 }
        : { startRow: 0, endRow: sheet.getRowCount() - 1, startColumn: clicked, endColumn: clicked };
    this._commandService.syncExecuteCommand(SetSelectionsOperation.id, {
      unitId: this._context.unitId,
      subUnitId: sheet.getSheetId(),
      selections: [{ range: { ...range, rangeType: type }, primary: getPrimaryForRange(range, sheet), style: null }],
    });
  };
}
