import {
  type IShortcutItem,
  IShortcutService,
  KeyCode,
  MetaKeys,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core';
import { ICommandService, RANGE_TYPE } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { addLineKeys } from './lineKeys.ts';
import { openEditedWorkbook } from './testWorkbook.ts';

test('selects whole rows with Shift+Space and whole columns with Ctrl+Space', () => {
  const shortcuts: IShortcutItem[] = [];
  const { cell, injector, close } = openEditedWorkbook({ Kitchen: [] }, (injector) => {
    const registerShortcut = (shortcut: IShortcutItem) => shortcuts.push(shortcut);
    injector.add([IShortcutService, { useValue: { registerShortcut } as never }]);
    addLineKeys(injector);
  });
  const selections = injector.get(SheetsSelectionsService);
  const selectionAfter = (key: MetaKeys) => {
    selections.setSelections([{ range: cell(2, 1, 3, 4), primary: null, style: null }]);
    const shortcut = shortcuts.find(({ binding }) => binding === (KeyCode.SPACE | key));
    injector.get(ICommandService).syncExecuteCommand(shortcut?.id ?? '', shortcut?.staticParameters);
    return selections.getCurrentLastSelection()?.range;
  };
  expect(selectionAfter(MetaKeys.SHIFT)).toEqual({ ...cell(2, 0, 3, 39), rangeType: RANGE_TYPE.ROW });
  expect(selectionAfter(MetaKeys.CTRL_COMMAND)).toEqual({ ...cell(0, 1, 199, 4), rangeType: RANGE_TYPE.COLUMN });
  close();
});
