/**
 * Changes the rules of conditional formats when a tab is renamed that they read. The editor only does this in the formulas of
 * cells, and the colors would disappear.
 */
import {
  ConditionalFormattingRuleModel,
  SetConditionalRuleMutation,
} from '@univerjs/preset-sheets-conditional-formatting';
import {
  deserializeRangeWithSheet,
  generateStringWithSequence,
  type ISetWorksheetNameCommandParams,
  LexerTreeBuilder,
  SetWorksheetNameCommand,
  SheetInterceptorService,
  sequenceNodeType,
  serializeRangeWithSheet,
} from '@univerjs/preset-sheets-core';
import {
  type Injector,
  IUniverInstanceService,
  isFormulaString,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';

export function renameTabsInRules(injector: Injector): void {
  const units = injector.get(IUniverInstanceService);
  const model = injector.get(ConditionalFormattingRuleModel);
  const lexer = injector.get(LexerTreeBuilder);

  function withRenamedTab(formula: string, oldName: string, name: string): string {
    const nodes = lexer.sequenceNodesBuilder(formula) ?? [];
    const renamed = nodes.map((node) => {
      if (typeof node === 'string' || node.nodeType !== sequenceNodeType.REFERENCE) return node;
      const { sheetName, range } = deserializeRangeWithSheet(node.token);
      return sheetName === oldName ? { ...node, token: serializeRangeWithSheet(name, range) } : node;
    });
    return renamed.some((node, index) => node !== nodes[index]) ? `=${generateStringWithSequence(renamed)}` : formula;
  }

  injector.get(SheetInterceptorService).interceptCommand({
    getMutations({ id, params }) {
      const workbook = units.getCurrentUnitOfType<Workbook>(UniverInstanceType.UNIVER_SHEET);
      if (id !== SetWorksheetNameCommand.id || !workbook) return { redos: [], undos: [] };
      const { name, subUnitId = '' } = params as ISetWorksheetNameCommandParams;
      const oldName = (workbook.getSheetBySheetId(subUnitId) ?? workbook.getActiveSheet()).getName();
      const unitId = workbook.getUnitId();
      const changes = [...(model.getUnitRules(unitId) ?? [])].flatMap(([tabId, rules]) =>
        rules.flatMap((rule) => {
          const text = JSON.stringify(rule.rule);
          const renamed = JSON.stringify(rule.rule, (_key, value) =>
            isFormulaString(value) ? withRenamedTab(value, oldName, name) : value,
          );
          return renamed === text ? [] : { tabId, rule, renamed: { ...rule, rule: JSON.parse(renamed) } };
        }),
      );
      const mutation = (subUnitId: string, rule: object) => ({
        id: SetConditionalRuleMutation.id,
        params: { unitId, subUnitId, rule },
      });
      return {
        redos: changes.map(({ tabId, renamed }) => mutation(tabId, renamed)),
        undos: changes.map(({ tabId, rule }) => mutation(tabId, rule)),
      };
    },
  });
}
