/**
 * Lets users click the same cell twice for a formula such as "=D5+D5". If they are quick, the editor takes the second
 * click for a double click, opens the cell again, and loses the formula.
 */
import { DeviceInputEventType, IEditorBridgeService, SetCellEditVisibleOperation } from '@univerjs/preset-sheets-core';
import { CanceledError, ICommandService, type Injector } from '@univerjs/presets';

export function ignoreDoubleClicksInFormulas(injector: Injector): void {
  const bridge = injector.get(IEditorBridgeService);
  injector.get(ICommandService).beforeCommandExecuted(({ id, params }) => {
    if (id !== SetCellEditVisibleOperation.id) return;
    const { eventType } = params as { eventType?: DeviceInputEventType };
    if (eventType === DeviceInputEventType.Dblclick && bridge.isVisible().visible) throw new CanceledError();
  });
}
