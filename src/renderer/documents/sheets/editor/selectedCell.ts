/**
 * Reads the selected cell again when rows, columns or cells have moved. The editor only does so when its value was written.
 * After a row was deleted, the formula bar and F2 would show the deleted price, and correcting it would replace the price of
 * the next row.
 */
import { IEditorBridgeService, SetRangeValuesMutation } from '@univerjs/preset-sheets-core';
import { ICommandService, type Injector } from '@univerjs/presets';

export function readSelectedCellAgain(injector: Injector): void {
  const bridge = injector.get(IEditorBridgeService);
  let isWaiting = false;
  injector.get(ICommandService).onCommandExecuted(({ id }) => {
    if (isWaiting || !id.startsWith('sheet.mutation.') || id === SetRangeValuesMutation.id) return;
    isWaiting = true;
    // Most commands consist of several mutations.
    queueMicrotask(() => {
      isWaiting = false;
      if (!bridge.isVisible().visible) bridge.refreshEditCellState();
    });
  });

  // When a row is dragged, the editor moves the place of the current cell along, but not the cell itself. It would then take
  // the cell that is selected in the new row for the current one, and the next text would replace a cell of another row.
  const update = bridge.updateEditLocation.bind(bridge);
  bridge.updateEditLocation = (row, column) => {
    if (bridge.isVisible().visible) update(row, column);
  };
}
