/**
 * Handles names that the user has given to cells, for example in =SUM(Prices). A name belongs to the whole workbook, so that
 * formulas of a copied tab would still read the original one.
 */
import {
  CopySheetCommand,
  FormulaDataModel,
  IDefinedNamesService,
  type ISequenceNode,
  type ISetDefinedNameMutationParam,
  SetDefinedNameMutation,
  SheetInterceptorService,
  sequenceNodeType,
} from '@univerjs/preset-sheets-core';
import { type Injector, IUniverInstanceService, type Workbook, type Worksheet } from '@univerjs/presets';
import { formulaParts } from './formulaParts.ts';
import { tabIn } from './formulaReferences.ts';
import { changeFormulas, formulasIn } from './workbookFormulas.ts';

type DefinedName = Omit<ISetDefinedNameMutationParam, 'unitId'>;

/** The parameters of the command while other parts of the editor add their changes to it. */
interface CopiedTab {
  unitId: string;
  subUnitId: string;
  targetSubUnitId: string;
}

/** Writes cells instead of names into the formulas of a copied tab. The editor's names for single tabs can't be edited. */
export function separateCopiedTabs(injector: Injector): void {
  const units = injector.get(IUniverInstanceService);
  injector.get(SheetInterceptorService).interceptCommand({
    getMutations({ id, params }) {
      if (id !== CopySheetCommand.id) return { redos: [], undos: [] };
      const { unitId, subUnitId, targetSubUnitId } = params as CopiedTab;
      const workbook = units.getUnit<Workbook>(unitId);
      const original = workbook?.getSheetBySheetId(subUnitId);
      if (!workbook || !original || definedNames(injector, unitId).length === 0) return { redos: [], undos: [] };
      const formulas = formulasIn(injector, workbook).flatMap((cell) => {
        if (cell.sheet !== original) return [];
        const formula = withoutNames(injector, original, cell.formula);
        return formula === cell.formula ? [] : { ...cell, formula };
      });
      const redos = changeFormulas(formulas).redos.map((redo) => ({
        ...redo,
        params: { ...redo.params, subUnitId: targetSubUnitId },
      }));
      // Undoing the command removes the whole copy.
      return { redos, undos: [] };
    },
  });
}

/** Returns a function that reads formulas with the cells that their names stand for, and without the name of their own tab. */
export function formulaReader(injector: Injector, sheet: Worksheet): (row: number, column: number) => string {
  const model = injector.get(FormulaDataModel);
  return (row, column) => {
    const formula = model.getFormulaStringByCell(row, column, sheet.getSheetId(), sheet.getUnitId()) ?? '';
    return withoutOwnTab(sheet, withoutNames(injector, sheet, formula));
  };
}

/** In the tab Kitchen, =Kitchen!E3 is the same as =E3. The editor and other programs write both. */
export function withoutOwnTab(sheet: Worksheet, formula: string): string {
  if (!formula.includes('!')) return formula;
  return mapParts(formula, ({ nodeType, token }) => {
    const start = token.lastIndexOf('!') + 1;
    const isOwn = nodeType === sequenceNodeType.REFERENCE && tabIn(token.slice(0, start)) === sheet.getName();
    return isOwn ? token.slice(start) : token;
  });
}

/** Replaces the names that stand for cells of this tab. */
export function withoutNames(injector: Injector, sheet: Worksheet, formula: string): string {
  const service = injector.get(IDefinedNamesService);
  if (!formula || !service.hasDefinedName(sheet.getUnitId())) return formula;

  function replaceNames(text: string, seen: readonly string[]): string {
    return mapParts(text, (part, isName) => {
      const name = isName && service.getValueByName(sheet.getUnitId(), part.token, sheet.getSheetId());
      // A name can stand for a formula with other names.
      if (!name || seen.includes(name.id)) return part.token;
      const content = replaceNames(name.formulaOrRefString, [...seen, name.id]);
      const cells = withoutOwnTab(sheet, content);
      if (cells === name.formulaOrRefString) return part.token;
      return cells.startsWith('=') ? `(${cells.slice(1)})` : cells;
    });
  }

  return replaceNames(formula, []);
}

function mapParts(formula: string, map: (part: ISequenceNode, isName: boolean) => string): string {
  const start = formula.startsWith('=') ? '=' : '';
  const parts = formulaParts(formula.slice(start.length));
  const texts = parts.map((part, index) => {
    if (typeof part === 'string') return part;
    return map(part, part.nodeType === sequenceNodeType.FUNCTION && parts[index + 1] !== '(');
  });
  return start + texts.join('');
}

export function definedNames(injector: Injector, unitId: string): DefinedName[] {
  return Object.values(injector.get(IDefinedNamesService).getDefinedNameMap(unitId) ?? {});
}

/** Lets names stand for other cells. */
export function changeNames(unitId: string, changes: readonly { name: DefinedName; content: string }[]) {
  const mutation = (params: DefinedName) => ({ id: SetDefinedNameMutation.id, params: { unitId, ...params } });
  return {
    redos: changes.map(({ name, content }) => mutation({ ...name, formulaOrRefString: content })),
    undos: changes.map(({ name }) => mutation(name)),
  };
}
