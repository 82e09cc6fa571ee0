/** Corrects faulty code of the spreadsheet editor that can't be changed from outside. */
import { resolve } from 'node:path';
import type { Plugin } from 'vite';

const EDITOR = resolve(import.meta.dirname, '../src/renderer/documents/sheets/editor').replaceAll('\\', '/');

/** The faulty code, and what replaces it. */
type Changes = readonly (readonly [faulty: RegExp, correct: string])[];

/**
 * The header of a row or column means only that one, even if its first or last cell is merged with others. Otherwise,
 * formulas would read the wrong column.
 */
const CHOSEN_HEADERS: Changes = [
  [
    /const (\w+) = this\._skeleton\.getCellByOffset\(.*\);\n\t*if \(!\1\) return;/,
    `$&
    if (rangeType !== RANGE_TYPE.NORMAL) {
      const { actualRow: row, actualColumn: column } = $1;
      const ownCell = { startRow: row, endRow: row, startColumn: column, endColumn: column };
      Object.assign($1, ownCell, { isMerged: false, isMergedMainCell: false });
    }`,
  ],
];

/** How cells are chosen for an open formula. `chosenCells.ts` replaces the code that writes them into the formula. */
const CHOSEN_CELLS: Changes = [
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

/** The fields for the formulas of conditional formats begin with "=", but many users type another one. */
const FORMULA_FIELDS: Changes = [
  [
    /const onChange = useEvent\(propOnChange\);/g,
    "const onChange = useEvent((text) => propOnChange(text.replace(/^==+/, '=')));",
  ],
];

/** An address such as Prices!F4 in the name box would select F4 of the open tab. */
const NAME_BOX: Changes = [
  [
    /worksheet: workbook\.getActiveSheet\(\)(?=,\n\t*univerInstanceService)/,
    'worksheet: tabOfAddress(workbook, inputValue)',
  ],
  [/focusSelection\(action\.refString\)/, 'selectAddress(commandService, workbook, action.refString)'],
  // Names can also mean several ranges.
  [
    /focusDefinedName\(action\.definedName\)/,
    'selectAddress(commandService, workbook, action.definedName.formulaOrRefString) || $&',
  ],
  // `workbookEditor.ts` tells the user why nothing happens.
  [
    /case "reset":(?=\n\t*resetValue\(\))/,
    "$& inputRef.current?.dispatchEvent(new Event('invalid', { bubbles: true }));",
  ],
];

/** Links in the cells of a table keep their addresses, like other links. */
const PASTED_LINKS: Changes = [
  [
    /(const childHasTrailingPluginParagraph = .*)/,
    '$1\nthis._processAfterLink(node, { body: doc }, dataStreamLengthBeforeChildren);',
  ],
  [/(?=textRuns: newDocBody\.textRuns)/, 'customRanges: newDocBody.customRanges, '],
  // With all default settings, a list of 1,900 links would be too large to save.
  [
    /(?<=cellRichStyle = )documentModel === null .*(?=;\n\t*cellText = cellDataStream)/,
    '{ id: "d", documentStyle: {}, body: documentData.body }',
  ],
  // A link to a place in the other program's file would open this program's own address.
  [
    /(?<=const href = )element\.href(?=;\n\t*if \(!isSafeUrl)/,
    '/^[a-z]+:/i.test(element.getAttribute("href")) ? element.href : ""',
  ],
];

/** Clearing a part of the colored cells leaves the formula of the rule as it is. */
const CLEARED_COLORS: Changes = [
  [/\{\n\t*\.\.\.oldRule,\n\t*ranges: newRanges\n\t*\}/, 'withRanges(oldRule, newRanges)'],
];

const CONDITIONAL_FORMATS: Changes = [
  // The same when cells are pasted, filled or cleared.
  [/\{\n\t*\.\.\.rule,\n\t*ranges: mergeRanges\n\t*\}/, 'withRanges(rule, mergeRanges)'],
  [/\{\n\t*\.\.\.(rule|waitAdd),\n\t*ranges\n\t*\}/g, 'withRanges($1, ranges)'],
  [/(?=rule: rule\.rule,\n\t*stopIfTrue)/, 'copiedRanges: rule.ranges, '],
  [/(?=rule: oldRule\.rule,)/, 'copiedRanges: oldRule.copiedRanges, '],
  [/(?<=cfId: targetCfId,)(?=\n\t*ranges: \[\])/, ' copiedRanges: rule.ranges,'],
  // `copiedValues.ts` takes the rules to other documents.
  [/this\._copyInfo = (?=\{\n\t*rules,)/, '$&ruleClipboard.copied = '],
  [
    /(?=if \(!pasteFrom \|\| !this\._copyInfo)/,
    'if (pasteFrom && !payload.copyId) this._copyInfo = ruleClipboard.pasted;\n',
  ],
  // Copying, filling and transferring formats all use these functions for ranges with a last row and column.
  [/Rectangle\.getRelativeRange\(/g, 'rangeWithin('],
  [/Rectangle\.getPositionRange\(/g, 'rangeFrom('],
  // Only plain texts would be shown in the color of the rule.
  [
    /Object\.assign\(cloneCell, \{ s: activeStyle \}\);/,
    '$& if (cloneCell.p) cloneCell.p = withRuleStyle(cloneCell.p, result.style);',
  ],
  // The limit "1,000,000" would be stored as 1, and an invalid one as the last valid one.
  [/!Number\.isFinite\(Number\(draft\)\)/, '!Number.isFinite(limitOf(draft))'],
  [/onBlur: \(\) => (?=setDraft\(String\(value\)\))/, '$&Number.isFinite(limitOf(draft)) && '],
  [
    /setDraft\(next\);\n\t*const number = Number\(next\);[\s\S]*?onChange\(bounded\);\n\t*\}/,
    `
    const number = limitOf(next);
    const isValid = Number.isFinite(number);
    // Without the addition, "-0" would be another value than 0, and typing "-0.5" would lose its minus.
    const bounded = Math.min(max, Math.max(min, number)) + 0;
    setDraftState({ value: isValid ? bounded : value, text: isValid && bounded !== number ? String(bounded) : next });
    if (isValid) onChange(bounded);`,
  ],
  [
    /const handleSubmit = \(\) => \{(?=\n\t\tconst getRanges)/,
    `$&
    const invalid = document.querySelector('[data-u-comp="sidebar"] [aria-invalid="true"]:not(:disabled)');
    if (invalid) return invalid.focus();`,
  ],
];

/** Between Korean letters and numbers, the editor would show spaces that nobody has typed. */
const SPACES_IN_KOREAN: Changes = [[/(spaceWidthEastAsian\)?) !== BooleanNumber\.FALSE/g, '$1 === BooleanNumber.TRUE']];

const FILES: readonly { name: string; imports: string; changes: Changes }[] = [
  {
    name: '@univerjs/sheets-formula-ui/lib/es/index.js',
    imports: `import { withChosenCells } from '${EDITOR}/chosenCells.ts';`,
    changes: [...CHOSEN_HEADERS, ...CHOSEN_CELLS, ...FORMULA_FIELDS],
  },
  {
    name: '@univerjs/sheets-ui/lib/es/index.js',
    imports: `import { selectAddress, tabOfAddress } from '${EDITOR}/nameBox.ts';`,
    // The headers are repaired here for dragging over them.
    changes: [...CHOSEN_HEADERS, ...NAME_BOX, ...PASTED_LINKS],
  },
  {
    name: '@univerjs/sheets-conditional-formatting-ui/lib/es/index.js',
    imports: `import { limitOf, rangeFrom, rangeWithin, ruleClipboard, withRanges, withRuleStyle } from '${EDITOR}/colorRules.ts';`,
    changes: CONDITIONAL_FORMATS,
  },
  {
    name: '@univerjs/sheets-conditional-formatting/lib/es/index.js',
    imports: `import { withRanges } from '${EDITOR}/colorRules.ts';`,
    changes: CLEARED_COLORS,
  },
  // One file measures texts, the other one draws them.
  { name: '@univerjs/engine-render/lib/es/index.js', imports: '', changes: SPACES_IN_KOREAN },
  { name: '@univerjs/engine-render/lib/es/doc-skeleton', imports: '', changes: SPACES_IN_KOREAN },
];

export function sheetEditorRepair(): Plugin {
  return {
    name: 'sheet-editor-repair',
    transform(code, id) {
      const file = FILES.find(({ name }) => id.replaceAll('\\', '/').includes(name));
      if (!file) return;
      let repaired = `${file.imports}\n${code}`;
      for (const [faulty, correct] of file.changes) {
        if (!faulty.test(repaired))
          this.error('The spreadsheet editor has changed. Check whether it still needs this repair.');
        repaired = repaired.replace(faulty, correct);
      }
      return { code: repaired, map: null };
    },
  };
}
