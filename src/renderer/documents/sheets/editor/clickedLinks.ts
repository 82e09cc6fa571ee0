/** Opens the links of cells with Ctrl and a click, like those on slides. The editor only draws them. */
import { HoverManagerService, IDefinedNamesService, REF_SELECTIONS_ENABLED } from '@univerjs/preset-sheets-core';
import {
  ICommandService,
  IContextService,
  type Injector,
  IUniverInstanceService,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';
import { withScheme } from '../../../../shared/records/texts.ts';
import { openExternalLink } from '../../../platform/openExternalLink.ts';
import { selectAddress } from './nameBox.ts';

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
    if (isWanted && typeof address === 'string' && !openPlace(address)) void openExternalLink(withScheme(address));
  });

  /** Links such as "#Prices!C4" and "#Total" lead to cells of this workbook. */
  function openPlace(link: string): boolean {
    const workbook = injector
      .get(IUniverInstanceService)
      .getCurrentUnitOfType<Workbook>(UniverInstanceType.UNIVER_SHEET);
    if (!workbook || !link.startsWith('#')) return false;
    const place = link.slice(1);
    const name = injector.get(IDefinedNamesService).getValueByName(workbook.getUnitId(), place);
    return selectAddress(injector.get(ICommandService), workbook, name?.formulaOrRefString.replace(/^=/, '') ?? place);
  }
}
