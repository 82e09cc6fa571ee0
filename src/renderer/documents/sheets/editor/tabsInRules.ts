/**
 * Changes the rules of conditional formats when a tab is renamed that they read, or when a fixed cell such as Rates!$B$3 is cut
 * and pasted into another tab. The editor only does this in the formulas of cells, and the colors would disappear.
 */
import { ConditionalFormattingRuleModel } from '@univerjs/preset-sheets-conditional-formatting';
import {
  deserializeRangeWithSheet,
  generateStringWithSequence,
  type IMoveRangeCommandParams,
  type ISetWorksheetNameCommandParams,
  LexerTreeBuilder,
  MoveRangeCommand,
  SetWorksheetNameCommand,
  SheetInterceptorService,
  sequenceNodeType,
  serializeRangeWithSheet,
} from '@univerjs/preset-sheets-core';
import {
  AbsoluteRefType,
  type ICommandInfo,
  type Injector,
  type IRange,
  IUniverInstanceService,
  isFormulaString,
  Rectangle,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';
import { changeRules } from './changedRules.ts';

interface Reference {
  /** Empty for the tab of the rule. */
  sheetName: string;
  range: IRange;
}

/** Returns the same object if a reference in a rule of this tab stays as it is. */
type Change = (reference: Reference, tabId: string) => Reference;

export function keepTabsInRules(injector: Injector): void {
  const units = injector.get(IUniverInstanceService);
  const model = injector.get(ConditionalFormattingRuleModel);
  const lexer = injector.get(LexerTreeBuilder);

  function changed(formula: string, change: (reference: Reference) => Reference): string {
    const nodes = lexer.sequenceNodesBuilder(formula) ?? [];
    const next = nodes.map((node) => {
      if (typeof node === 'string' || node.nodeType !== sequenceNodeType.REFERENCE) return node;
      const reference = deserializeRangeWithSheet(node.token);
      const { sheetName, range } = change(reference);
      return range === reference.range && sheetName === reference.sheetName
        ? node
        : { ...node, token: serializeRangeWithSheet(sheetName, range) };
    });
    return next.some((node, index) => node !== nodes[index]) ? `=${generateStringWithSequence(next)}` : formula;
  }

  injector.get(SheetInterceptorService).interceptCommand({
    getMutations(command) {
      const workbook = units.getCurrentUnitOfType<Workbook>(UniverInstanceType.UNIVER_SHEET);
      const change = workbook && (changeByName(workbook, command) ?? changeByCut(workbook, command));
      if (!change) return { redos: [], undos: [] };
      const unitId = workbook.getUnitId();
      const changes = [...(model.getUnitRules(unitId) ?? [])].flatMap(([subUnitId, rules]) =>
        rules.flatMap((rule) => {
          const text = JSON.stringify(rule.rule);
          const next = JSON.stringify(rule.rule, (_key, value) =>
            isFormulaString(value) ? changed(value, (reference) => change(reference, subUnitId)) : value,
          );
          return next === text ? [] : { unitId, subUnitId, rule: { ...rule, rule: JSON.parse(next) } };
        }),
      );
      return changeRules(injector, changes);
    },
  });
}

function changeByName(workbook: Workbook, { id, params }: ICommandInfo): Change | null {
  if (id !== SetWorksheetNameCommand.id) return null;
  const { name, subUnitId = '' } = params as ISetWorksheetNameCommandParams;
  const oldName = (workbook.getSheetBySheetId(subUnitId) ?? workbook.getActiveSheet()).getName();
  return (reference) => (reference.sheetName === oldName ? { ...reference, sheetName: name } : reference);
}

function changeByCut(workbook: Workbook, { id, params }: ICommandInfo): Change | null {
  if (id !== MoveRangeCommand.id) return null;
  const { fromRange, toRange, fromSubUnitId = '', toSubUnitId = '' } = params as IMoveRangeCommandParams;
  const [from, to] = [fromSubUnitId, toSubUnitId].map((tabId) => workbook.getSheetBySheetId(tabId));
  if (!from || !to || from === to) return null;
  const isFixed = ({ startAbsoluteRefType, endAbsoluteRefType }: IRange) =>
    startAbsoluteRefType === AbsoluteRefType.ALL && endAbsoluteRefType === AbsoluteRefType.ALL;
  const rows = toRange.startRow - fromRange.startRow;
  const columns = toRange.startColumn - fromRange.startColumn;
  return (reference, tabId) => {
    const { sheetName, range } = reference;
    const isRead = sheetName ? sheetName === from.getName() : tabId === fromSubUnitId;
    if (!isRead || !isFixed(range) || !Rectangle.contains(fromRange, range)) return reference;
    const moved = {
      ...range,
      startRow: range.startRow + rows,
      endRow: range.endRow + rows,
      startColumn: range.startColumn + columns,
      endColumn: range.endColumn + columns,
    };
    return { sheetName: to.getName(), range: moved };
  };
}
