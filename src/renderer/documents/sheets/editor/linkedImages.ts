/**
 * Asks the user before the images of IMAGE formulas are loaded. Their addresses can contain the values of other cells: a
 * price list from somebody else could otherwise send every price that is typed into it to that person's server.
 */
import {
  FormulaDataModel,
  type ISetImageFormulaDataMutationParams,
  SetImageFormulaDataMutation,
} from '@univerjs/preset-sheets-core';
import { ICommandService, type Injector } from '@univerjs/presets';

/** `onAsk` is called once for each editor. Its argument loads the images, and all later ones. */
export function askBeforeLoadingImages(injector: Injector, onAsk: (load: () => void) => void): void {
  const commands = injector.get(ICommandService);
  /** The latest image of each cell. */
  const waiting = new Map<string, ISetImageFormulaDataMutationParams['imageFormulaData'][number]>();
  let isAllowed = false;

  function load(): void {
    isAllowed = true;
    const formulas = injector.get(FormulaDataModel);
    // Without this check, the image of a deleted formula would cover the new text of its cell.
    const imageFormulaData = [...waiting.values()].filter(({ row, column, sheetId, unitId }) =>
      formulas.getFormulaStringByCell(row, column, sheetId, unitId),
    );
    void commands.executeCommand(SetImageFormulaDataMutation.id, { imageFormulaData }, { onlyLocal: true });
  }

  commands.beforeCommandExecuted(({ id, params }) => {
    if (id !== SetImageFormulaDataMutation.id || isAllowed) return;
    const change = params as ISetImageFormulaDataMutationParams;
    const isFirst = waiting.size === 0;
    for (const image of change.imageFormulaData) waiting.set(`${image.sheetId} ${image.row} ${image.column}`, image);
    change.imageFormulaData = [];
    if (isFirst && waiting.size > 0) onAsk(load);
  });
}
