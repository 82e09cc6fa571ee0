/** Opens the links of cells with Ctrl and a click, like those on slides. The editor only draws them. */
import { HoverManagerService, REF_SELECTIONS_ENABLED } from '@univerjs/preset-sheets-core';
import { IContextService, type Injector } from '@univerjs/presets';
import { openExternalLink } from '../../../platform/openExternalLink.ts';

export function openClickedLinks(injector: Injector): void {
  const pointer = injector.get(HoverManagerService);
  const context = injector.get(IContextService);
  let isWanted = false;
  pointer.currentPointerDownCell$.subscribe(({ event }) => {
    // While a formula is typed, such a click adds the cell to it.
    const choosesCells = context.getContextValue(REF_SELECTIONS_ENABLED);
    isWanted = event.button === 0 && (event.ctrlKey || event.metaKey) && !choosesCells;
  });
  pointer.currentClickedCell$.subscribe(({ customRange }) => {
    const address: unknown = customRange?.properties?.url;
    if (isWanted && typeof address === 'string') void openExternalLink(address);
  });
}
