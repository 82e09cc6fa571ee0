/** Draws the borders of all selected ranges. The editor would draw only those of the first one. */
import { SetBorderCommand, SheetsSelectionsService } from '@univerjs/preset-sheets-core';
import {
  type IAccessor,
  ICommandService,
  type Injector,
  type IRange,
  IUniverInstanceService,
  UniverInstanceType,
} from '@univerjs/presets';
import { inOneUndoStep } from './oneUndoStep.ts';

export function drawAllBorders(injector: Injector): void {
  const units = injector.get(IUniverInstanceService);
  const selections = injector.get(SheetsSelectionsService);
  const commands = injector.get(ICommandService);
  const { id, type, handler } = SetBorderCommand;

  commands.unregisterCommand(id);
  commands.registerCommand({
    id,
    type,
    handler(accessor: IAccessor, params?: { ranges?: IRange[] }) {
      const unitId = units.getCurrentUnitOfType(UniverInstanceType.UNIVER_SHEET)?.getUnitId();
      const ranges = params?.ranges ?? selections.getCurrentSelections().map(({ range }) => range);
      if (!unitId || ranges.length < 2) return handler(accessor, params);
      inOneUndoStep(injector, unitId, () => {
        for (const range of ranges) handler(accessor, { ...params, ranges: [range] });
      });
      return true;
    },
  });
}
