/** Lets users turn to the controls around the cells, such as the name box, the zoom and the search, while a cell is open. */
import {
  DeviceInputEventType,
  IEditorBridgeService,
  IShortcutService,
  KeyCode,
  MetaKeys,
  SetCellEditVisibleOperation,
  whenSheetEditorActivated,
} from '@univerjs/preset-sheets-core';
import { OpenFindDialogOperation, OpenReplaceDialogOperation } from '@univerjs/preset-sheets-find-replace';
import { CommandType, ICommandService, type Injector } from '@univerjs/presets';

const FINISH_AND_SEARCH = 'sheets.command.finish-and-search';

/** The editor disables these while a cell is open. The arrow of the name box and the rail of the zoom aren't buttons. */
const DISABLED_CONTROLS = ':disabled, [data-u-comp="defined-name"], [role="track"]';

/** These show the current address, font, size and zoom. */
const VALUE_FIELDS = ':is([data-u-comp="defined-name"], [data-u-comp="ribbon-toolbar"], footer) input';

/**
 * Finishes the open cell when the user presses a disabled control or opens the search. Otherwise, the keyboard would stay in
 * the cell, and the address "A40" would be added to the amount in it.
 */
export function finishCellAtControls(injector: Injector, container: HTMLElement): void {
  const bridge = injector.get(IEditorBridgeService);
  const commands = injector.get(ICommandService);
  const finish = () =>
    commands.syncExecuteCommand(SetCellEditVisibleOperation.id, {
      visible: false,
      eventType: DeviceInputEventType.PointerDown,
      unitId: bridge.getEditLocation()?.unitId,
    });
  const press = ({ target }: PointerEvent) => {
    if (!bridge.isVisible().visible || !(target instanceof Element) || !target.closest(DISABLED_CONTROLS)) return;
    // A formula such as "=SUM(" still waits for its cells. Only in a text field, the user wants to type something else.
    const isWaiting = bridge.isForceKeepVisible() && !(target instanceof HTMLInputElement);
    // The control is enabled again before the browser handles the click.
    if (!isWaiting) finish();
  };
  container.addEventListener('pointerdown', press, { capture: true });

  commands.registerCommand({
    id: FINISH_AND_SEARCH,
    type: CommandType.COMMAND,
    handler(_accessor, params) {
      finish();
      return commands.executeCommand((params as { search: string }).search);
    },
  });
  for (const [key, search] of [
    [KeyCode.F, OpenFindDialogOperation.id],
    [KeyCode.H, OpenReplaceDialogOperation.id],
  ] as const)
    injector.get(IShortcutService).registerShortcut({
      id: FINISH_AND_SEARCH,
      binding: key | MetaKeys.CTRL_COMMAND,
      preconditions: whenSheetEditorActivated,
      staticParameters: { search },
    });
}

/** Selects the value of a field at the first click. Otherwise, typing 90 into the zoom would change 100 to 10090. */
export function selectClickedValues(container: HTMLElement): void {
  let focusedBefore: Element | null = null;
  container.addEventListener('pointerdown', () => (focusedBefore = document.activeElement), { capture: true });
  container.addEventListener(
    'click',
    ({ target }) => {
      if (!(target instanceof HTMLInputElement) || target === focusedBefore || !target.matches(VALUE_FIELDS)) return;
      if (target.selectionStart === target.selectionEnd) target.select();
    },
    // The zoom stops this event.
    { capture: true },
  );
}
