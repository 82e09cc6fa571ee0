/**
 * Marks the editor while another tab than that of the open cell is shown. The open cell stays at its position on the screen,
 * and would cover cells that the user wants to choose for the formula, so clicks must go through it.
 */
import { IEditorBridgeService } from '@univerjs/preset-sheets-core';
import type { FUniver, Injector } from '@univerjs/presets';

export function markOtherTabs(api: FUniver, injector: Injector, container: HTMLElement): void {
  const bridge = injector.get(IEditorBridgeService);
  const update = () => {
    const shownId = api.getActiveWorkbook()?.getActiveSheet().getSheetId();
    const isElsewhere = bridge.isVisible().visible && bridge.getEditLocation()?.sheetId !== shownId;
    container.toggleAttribute('data-other-tab', isElsewhere);
  };
  for (const event of [api.Event.ActiveSheetChanged, api.Event.SheetEditStarted, api.Event.SheetEditEnded])
    api.addEvent(event, update);
}
