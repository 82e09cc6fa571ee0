/**
 * Keeps the "$" of references while the user drags over cells for the next one. The editor writes all references of the
 * open formula again, and =SUMIF($D$2:$D$9,F2,C2:C9) would read other rows when it is filled down.
 */
import {
  deserializeRangeWithSheet,
  IEditorBridgeService,
  IEditorService,
  RefSelectionsRenderService,
  sequenceNodeType,
} from '@univerjs/preset-sheets-core';
import { type Injector, type IRange, IUniverInstanceService, RANGE_TYPE, type Workbook } from '@univerjs/presets';
import { formulaParts } from './formulaParts.ts';

const { getSelectionDataWithStyle } = RefSelectionsRenderService.prototype;

/** The editor creates the service for each version of the workbook, so this changes its class. */
export function keepFixedReferences(injector: Injector): void {
  const editors = injector.get(IEditorService);
  const bridge = injector.get(IEditorBridgeService);
  const units = injector.get(IUniverInstanceService);
  RefSelectionsRenderService.prototype.getSelectionDataWithStyle = function () {
    const selections = getSelectionDataWithStyle.call(this);
    const formula = editors.getFocusEditor()?.getDocumentData().body?.dataStream ?? '';
    const location = bridge.getEditLocation();
    const workbook = location && units.getUnit<Workbook>(location.unitId);
    if (!workbook || !formula.includes('$')) return selections;
    const shown = workbook.getActiveSheet();
    const isShown = (tab: string) => (tab ? tab === shown.getName() : location.sheetId === shown.getSheetId());
    const ranges = withFixedEnds(
      selections.map(({ rangeWithCoord }) => rangeWithCoord),
      formula,
      isShown,
    );
    return selections.map((selection, index) => ({
      ...selection,
      rangeWithCoord: ranges[index] as (typeof ranges)[0],
    }));
  };
}

/** Returns the ranges with the "$" that the formula has for them. `isShown` receives the name before the "!", or "". */
export function withFixedEnds<T extends IRange>(ranges: T[], formula: string, isShown: (tab: string) => boolean): T[] {
  const references = formulaParts(formula.replace(/^=/, ''))
    .flatMap((part) => (typeof part === 'object' && part.nodeType === sequenceNodeType.REFERENCE ? part.token : []))
    .map((token) => deserializeRangeWithSheet(token))
    .filter(({ sheetName }) => isShown(sheetName));
  return ranges.map((range) => {
    const index = references.findIndex((reference) => isSameRange(reference.range, range));
    // The same cell can also be chosen again, without "$".
    const [found] = index < 0 ? [] : references.splice(index, 1);
    const { startAbsoluteRefType, endAbsoluteRefType } = found?.range ?? {};
    return { ...range, startAbsoluteRefType, endAbsoluteRefType };
  });
}

function isSameRange(reference: IRange, range: IRange): boolean {
  const hasRows = reference.rangeType !== RANGE_TYPE.COLUMN;
  const hasColumns = reference.rangeType !== RANGE_TYPE.ROW;
  return (
    (!hasRows || (reference.startRow === range.startRow && reference.endRow === range.endRow)) &&
    (!hasColumns || (reference.startColumn === range.startColumn && reference.endColumn === range.endColumn))
  );
}
