/**
 * Corrects how the spreadsheet editor chooses cells for an open formula. `chosenCells.ts` replaces the code that writes
 * them into the formula, so this passes the cells to it.
 */
import { resolve } from 'node:path';
import type { Plugin } from 'vite';

const FILE = '@univerjs/sheets-formula-ui/lib/es/index.js';
const CHOSEN_CELLS = resolve(import.meta.dirname, '../src/renderer/documents/sheets/editor/chosenCells.ts');

/** The faulty code, and what replaces it. */
const REPAIRS: readonly (readonly [RegExp, string])[] = [
  [
    /(const onSelectionsChange = useEvent\(\()selections, isEnd, isCtrlAddMode(\) => \{\n\t\tif \(!editor \|\| !isFormulaEditorInteractionOwner)/,
    '$1[range], isEnd, isAdded = false, otherFrames = null$2',
  ],
  [
    /if \(isSelectingRef\.current === 1 \|\| isFormulaReferenceAddingContext\([\s\S]*?(\n\t\}\);\n\tuseEffect\()/,
    `
    const referenceTo = (range) => {
      const sheetId = range.sheetId ?? subUnitId;
      return sheetId === subUnitId ? serializeRange(range) : serializeRangeWithSheet(getSheetNameById(unitId, sheetId), range);
    };
    const choice = withChosenCells({
      text: formulaText,
      cursor: offset,
      references: sequenceNodes.filter(({ nodeType }) => nodeType === sequenceNodeType.REFERENCE),
      chosen: referenceTo(range),
      isAdded,
      otherFrames: otherFrames && otherFrames.map(referenceTo),
    });
    if (choice) handleRangeChange(choice.text, choice.cursor, isEnd);$1`,
  ],
  // With Shift, a click changes a frame that isn't always the last one.
  [
    /(?=this\._selectionMoveStart\$\.next\(this\.getSelectionDataWithStyle\(\)\);\n\t\tif \(expandByShiftKey)/,
    'this.chosenFrame = activeSelectionControl; this.isAdding = this._isMultiSelectModifier(evt);',
  ],
  [
    /(?=this\._addSelectionControlByModelData\(selectionWithStyle\);\n\t\t\tthis\._selectionMoveStart)/,
    'this.chosenFrame = ',
  ],
  [
    /onSelectionsChange\(selections\.map\(\(i\) => i\.rangeWithCoord\), isEnd, isCtrlAddMode\);/,
    `
    const service = refSelectionsRenderService;
    const chosen = selections[service.getSelectionControls().indexOf(service.chosenFrame)];
    const unchanged = !chosen && isEnd && prepareSelectionChangeContext({ editor, lexerTreeBuilder });
    if (chosen) onSelectionsChange([chosen.rangeWithCoord], isEnd, service.isAdding);
    else if (unchanged) handleRangeChange(unchanged.formulaText, unchanged.offset, true);
    service.isAdding = false;`,
  ],
  // The keyboard changes the last range.
  [/onSelectionsChange\(selections, true\);/, 'onSelectionsChange(selections.slice(-1), true);'],
  // In the formula bar, the next click or arrow key would change a reference that was only looked at.
  [/return isDisabledByPointer && !disableOnClick;/, 'return isDisabledByPointer;'],
  // After typing the same letter as the next one, the cursor would jump over both.
  [/(function getSelectionAfterLaggingFormulaInput\(.*\) \{)/, '$1 return;'],
  // The user drags or resizes a frame. The frames of all references appear again when that ends.
  [
    /const nextSelections = replaceFormulaControlSelection\(.*\n\t*if \(nextSelections\) onSelectionsChange\(nextSelections, (?:true|false)\);/g,
    `
    const frames = refSelectionsRenderService.getSelectionDataWithStyle().map((frame) => frame.rangeWithCoord);
    const [{ sheetId }] = frames.splice(index, 1);
    refSelectionsRenderService.chosenFrame = null;
    onSelectionsChange([{ ...newRange, sheetId }], false, false, frames);`,
  ],
];

export function sheetEditorRepair(): Plugin {
  return {
    name: 'sheet-editor-repair',
    transform(code, id) {
      if (!id.replaceAll('\\', '/').includes(FILE)) return;
      let repaired = `import { withChosenCells } from ${JSON.stringify(CHOSEN_CELLS.replaceAll('\\', '/'))};\n${code}`;
      for (const [faulty, correct] of REPAIRS) {
        if (!faulty.test(repaired))
          this.error('The spreadsheet editor has changed. Check whether it still needs this repair.');
        repaired = repaired.replace(faulty, correct);
      }
      return { code: repaired, map: null };
    },
  };
}
