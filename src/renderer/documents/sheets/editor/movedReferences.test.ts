import {
  IDefinedNamesService,
  type ISetRangeValuesMutationParams,
  SetRangeValuesMutation,
} from '@univerjs/preset-sheets-core';
import { ICommandService } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { columnName } from '../../../../shared/office/sheetFormulas.ts';
import { keepMovedReferences } from './movedReferences.ts';
import { openEditedWorkbook } from './testWorkbook.ts';

const LINES = Array.from({ length: 16 }, (_, line) => line);

/** Returns the first and the last line of a range, or null if all were removed. `order` contains all lines after the edit. */
function rangeAfter(range: readonly number[], order: readonly number[], dragged: readonly number[]) {
  const endsOf = (lines: readonly number[]) => {
    const places = lines.map((line) => order.indexOf(line)).filter((place) => place >= 0);
    return places.length > 0 ? ([Math.min(...places), Math.max(...places)] as const) : null;
  };
  const [first, last] = endsOf(range) ?? [0, 0];
  // Dragged lines stay in the range if they still touch the others. At its edge, lines of other tables don't join it.
  const isWhole = last - first + 1 === range.length && dragged.every((line) => range.includes(line));
  const others = range.filter((line) => !dragged.includes(line));
  return endsOf(others.length === 0 || isWhole ? range : others);
}

test.each(['rows', 'columns'] as const)('ranges contain the same %s after others are dragged', async (axis) => {
  const ranges = LINES.slice(0, 12).flatMap((first) => [1, 2, 4].map((count) => LINES.slice(first, first + count)));
  const textOf = (ends: readonly [number, number] | null, index: number) => {
    const fix = index % 2 === 0 ? '' : '$';
    const name = (line: number) => (axis === 'rows' ? `${fix}C${fix}${line + 1}` : `${fix}${columnName(line)}${fix}3`);
    return ends ? `=SUM(Kitchen!${name(ends[0])}:${name(ends[1])})` : '=SUM(#REF!)';
  };
  const workbook = openEditedWorkbook(
    { Kitchen: [['Price']], Summary: ranges.map((range, index) => [textOf(rangeAfter(range, LINES, []), index)]) },
    keepMovedReferences,
  );
  const [drag, insert, remove] =
    axis === 'rows'
      ? [workbook.dragRows, workbook.insertRow, workbook.removeRow]
      : [workbook.dragColumn, workbook.insertColumn, workbook.removeColumn];
  // The editor writes a single cell in several ways.
  const formulas = () =>
    ranges.map((_, row) => workbook.formula(row, 0, 'Summary')?.replace(/!([$A-Z\d]+)\)/, '!$1:$1)'));
  const before = formulas();
  const check = async (name: string, edit: Promise<boolean>, order: readonly number[], dragged: readonly number[]) => {
    await edit;
    expect(formulas(), name).toEqual(ranges.map((range, index) => textOf(rangeAfter(range, order, dragged), index)));
    workbook.undo();
    expect(formulas(), name).toEqual(before);
  };
  for (const from of [0, 3, 4, 7])
    for (const count of [1, 2, 4]) {
      const last = from + count - 1;
      const others = LINES.toSpliced(from, count);
      const dragged = LINES.slice(from, from + count);
      await check(`remove ${from} to ${last}`, remove(from, last), others, []);
      await check(
        `insert ${from} to ${last}`,
        insert(from, last),
        LINES.toSpliced(from, 0, ...dragged.map(() => -1)),
        [],
      );
      for (const target of LINES.slice(0, 12)) {
        if (target >= from && target <= last + 1) continue;
        const order = others.toSpliced(target > from ? target - count : target, 0, ...dragged);
        await check(`drag ${from} to ${last} before ${target}`, drag(from, target, last), order, dragged);
      }
    }
  workbook.close();
});

test('adjusts whole rows and columns, names, and formulas that are dragged themselves', async () => {
  let names: IDefinedNamesService | undefined;
  const workbook = openEditedWorkbook(
    {
      'Bath 2': [['=SUM(6:6)+SUM($2:$3)&"2:2 A2"'], ['=A6*2+SUM(A5:A1)', '=SUM(B:B)+SUM($F:$G)&"B:B"']],
      Summary: [["=SUM('Bath 2'!2:2)", "=SUM('Bath 2'!B:B)", '=SUM(2:2)+SUM(B:B)']],
    },
    (injector) => {
      keepMovedReferences(injector);
      names = injector.get(IDefinedNamesService);
      names.registerDefinedName('w', { id: 'total', name: 'Total', formulaOrRefString: "'Bath 2'!$F$6" });
    },
  );
  const shown = () =>
    [
      ...[0, 1, 3].flatMap((row) => [0, 1, 3].map((column) => workbook.formula(row, column))),
      ...[0, 1, 2].map((column) => workbook.formula(0, column, 'Summary')),
      names?.getValueById('w', 'total')?.formulaOrRefString,
    ].filter(Boolean);
  const before = shown();
  await workbook.dragRows(1, 5, 2);
  expect(shown()).toEqual([
    ...['=SUM(6:6)+SUM($4:$5)&"2:2 A2"', '=A6*2+SUM(A5:A1)', '=SUM(B:B)+SUM($F:$G)&"B:B"'],
    ...["=SUM('Bath 2'!4:4)", "=SUM('Bath 2'!B:B)", '=SUM(2:2)+SUM(B:B)', "'Bath 2'!$F$6"],
  ]);
  workbook.undo();
  expect(shown()).toEqual(before);
  await workbook.dragColumn(1, 5, 2);
  expect(shown()).toEqual([
    ...['=SUM(6:6)+SUM($2:$3)&"2:2 A2"', '=A6*2+SUM(A5:A1)', '=SUM(D:D)+SUM($F:$G)&"B:B"'],
    ...["=SUM('Bath 2'!2:2)", "=SUM('Bath 2'!D:D)", '=SUM(2:2)+SUM(B:B)', "'Bath 2'!$F$6"],
  ]);
  workbook.undo();
  expect(shown()).toEqual(before);
  workbook.close();
});

test('writes only the formulas near the dragged row, because large tabs have thousands', async () => {
  const written = new Set<string>();
  const items = Array.from({ length: 99 }, (_, row) => [2, `=A${row + 1}*5`]);
  const workbook = openEditedWorkbook({ Kitchen: items }, (injector) => {
    keepMovedReferences(injector);
    injector.get(ICommandService).onCommandExecuted(({ id, params }) => {
      const { cellValue } = params as ISetRangeValuesMutationParams;
      if (id === SetRangeValuesMutation.id) for (const row of Object.keys(cellValue ?? {})) written.add(row);
    });
  });
  await workbook.dragRows(40, 43);
  expect([...written].map(Number).filter((row) => row < 39 || row > 43)).toEqual([]);
  expect([39, 40, 42, 43].map((row) => workbook.formula(row, 1))).toEqual(['=A40*5', '=A41*5', '=A43*5', '=A44*5']);
  workbook.close();
});
