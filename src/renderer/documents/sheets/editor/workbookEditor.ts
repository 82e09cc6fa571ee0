/**
 * Wraps the spreadsheet editor with the functions that the sheet page needs. This module is large, so load it lazily.
 */
import { UniverSheetsConditionalFormattingPreset } from '@univerjs/preset-sheets-conditional-formatting';
import {
  CalculationMode,
  IEditorService,
  ILayoutService,
  RenameSheetOperation,
  UniverSheetsCorePreset,
  WorkbookEditablePermission,
} from '@univerjs/preset-sheets-core';
import { UniverSheetsFindReplacePreset } from '@univerjs/preset-sheets-find-replace';
import {
  createUniver,
  DOCS_NORMAL_EDITOR_UNIT_ID_KEY,
  type FUniver,
  IPermissionService,
  IUniverInstanceService,
  type IWorkbookData,
  LocaleType,
  mergeLocales,
  RegionService,
} from '@univerjs/presets';
import '@univerjs/preset-sheets-core/lib/index.css';
import '@univerjs/preset-sheets-conditional-formatting/lib/index.css';
import '@univerjs/preset-sheets-find-replace/lib/index.css';
import { pause } from '../../../../shared/async/pause.ts';
import { separateFilledFormulas } from '../../../../shared/office/sheetFormulas.ts';
import type { WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';
import { untilTextComposed } from '../../../platform/pages/earlyInput.ts';
import { createWorkerClient } from '../../../platform/workers/workerClient.ts';
import { withSlowNotice } from '../../../ui/slowNotice.ts';
import {
  dropResultsOfMovedFormulas,
  hasNewResults,
  isCalculating,
  keepResultsOfUnknownFunctions,
  whenCalculated,
} from './calculation.ts';
import type { CalculationTasks } from './calculationWorker.ts';
import { selectFoundCells } from './cellSearch.ts';
import { addCellsAtEnd } from './cellsAtEnd.ts';
import type { PasteProblem } from './checkPastedAmounts.ts';
import { openClickedLinks } from './clickedLinks.ts';
import { widenForNumbers } from './columnWidths.ts';
import { finishCellAtControls, selectClickedValues } from './controlClicks.ts';
import { keepCopiedTexts, keepCopiedValues } from './copiedValues.ts';
import { keepSelectionAfterCopyKeys } from './copyKeys.ts';
import { markOtherTabs } from './coveredByOpenCell.ts';
import { emptyCoveredCells } from './coveredCells.ts';
import { keepDialogsInWindow } from './dialogPositions.ts';
import { drawAllBorders } from './drawBorders.ts';
import { EDITOR_THEME } from './editorTheme.ts';
import { clearEmptyTexts, keepPastedCellsEmpty } from './emptyCells.ts';
import { reportFailedPaste } from './failedPaste.ts';
import { storeFilledFormulas } from './filledFormulas.ts';
import { copySingleNumbers } from './filledNumbers.ts';
import { continuePatterns } from './filledPatterns.ts';
import { fillSelectionsWithKey } from './filledSelections.ts';
import { continueKoreanNames } from './filledSeries.ts';
import { fixReferencesWithKey } from './fixKey.ts';
import { startArrowsAtFormula } from './formulaArrows.ts';
import { createFormulaWorker, endLongCalculations } from './formulaCalculation.ts';
import { ignoreDoubleClicksInFormulas } from './formulaClicks.ts';
import { formatNewFormulas } from './formulaFormats.ts';
import { keepFormulasWhole } from './formulaParts.ts';
import { refuseOutdatedSuggestions } from './functionSuggestions.ts';
import { showGeneralNumbers } from './generalNumbers.ts';
import { addNewRowsToTotals } from './growingTotals.ts';
import { selectClickedHeaders } from './headerClicks.ts';
import { HIDDEN_ENTRIES } from './hiddenEntries.ts';
import { keepHighlightsOutOfInsertedCells } from './insertedCells.ts';
import { correctInsertedFunctions } from './insertedFunctions.ts';
import { addJumpKeys } from './jumpKeys.ts';
import { showAmountsInKorean } from './koreanAmounts.ts';
import { keepUndoOfLargeTabs } from './largeTabs.ts';
import { copyLateResults } from './lateResults.ts';
import { addLineKeys } from './lineKeys.ts';
import { askBeforeLoadingImages, holdLinkedImages } from './linkedImages.ts';
import { pasteWithMenuAsWithKeys } from './menuPaste.ts';
import { correctKoreanTexts, explainMergedCells } from './menuTexts.ts';
import { selectMergedCells } from './mergedSelections.ts';
import { keepMergedTexts } from './mergedTexts.ts';
import { keepMovedReferences } from './movedReferences.ts';
import { separateCopiedTabs } from './namesInFormulas.ts';
import { createNewerVersion, type NewerVersionOptions } from './newerVersion.ts';
import { calculateAgainAfterRenaming } from './newNames.ts';
import { correctNumberFormats } from './numberFormats.ts';
import { keepOpenTabVisible } from './openTab.ts';
import { editInOwnFormat } from './ownFormats.ts';
import { keepFormatOfPastedLines, pasteIntoMergedCells, readPastedCells } from './pastedCells.ts';
import { reportPastedImages } from './pastedImages.ts';
import { keepPastedLines } from './pastedLines.ts';
import { keepSelectionAfterPaste } from './pasteSelection.ts';
import { pastePendingCopy } from './pendingCopy.ts';
import { keepPlainTexts } from './plainTexts.ts';
import { readPrintedSheets, visibleTabs } from './printedSheets.ts';
import { explainReadOnly, type ReadOnlyTexts } from './readOnlyTexts.ts';
import { removeAllSelected } from './removeSelected.ts';
import { replaceShownTexts } from './replaceCells.ts';
import { searchBeforeReplacing } from './replaceSearch.ts';
import { moveFixedReferencesOfRules } from './ruleReferences.ts';
import { readSelectedCellAgain } from './selectedCell.ts';
import { withinSheetLimits } from './sheetLimits.ts';
import { selectCellInShownTabs } from './shownTabs.ts';
import { keepSortedReferences } from './sortedReferences.ts';
import { addSortMenu, type SortProblem, type SortTexts } from './sortRows.ts';
import { correctStatistics } from './statusBar.ts';
import { withStoredResources } from './storedResources.ts';
import { forgetOldTabStarts } from './tabStart.ts';
import { keepTabsInRules } from './tabsInRules.ts';
import { readTypedCells } from './typedCells.ts';
import { keepTypedLists } from './typedLists.ts';

export type EditorLanguage = 'ko' | 'en';

export interface WorkbookEditorOptions {
  container: HTMLElement;
  language: EditorLanguage;
  /** Read aloud by screen readers. */
  toolbarName: string;
  /** Shown when somebody types into a read-only sheet. */
  readOnlyTexts: ReadOnlyTexts;
  /** Shown when cells can't be moved or pasted, because a merged one would be split. */
  mergedCellsText: string;
  sortTexts: SortTexts;
  onSortRefused: (problem: SortProblem) => void;
  onNotEntered: NewerVersionOptions['onNotEntered'];
  /** Called when the sheet would load images from other websites. `load` loads them. */
  onLinkedImages: (load: () => void) => void;
  /** Called if pasted images are left out. */
  onPastedImages: () => void;
  onPasteFailed: () => void;
  /** Called if cells that were cut in another document are pasted. They stay there. */
  onCutCopied: () => void;
  /** Called with a problem if the total of a list may miss pasted amounts or count them twice, and with null if not. */
  onPasteChecked: (problem: PasteProblem | null) => void;
  /** Called if the text in the name box is neither a place nor a possible name. */
  onNameRefused: (text: string) => void;
  /** Called with true if the results of formulas stay old, because one takes too long, and with false when they are new. */
  onOutdated: (isOutdated: boolean) => void;
  isDark: boolean;
  /** Called after every change of the user. `read` copies the whole workbook, so call it only to save. */
  onChange: (read: () => WorkbookSnapshot) => void;
  /** Called when the user begins to type into a cell, and for clicks in a side panel. The workbook doesn't change yet. */
  onStartTyping: () => void;
}

export type WorkbookEditor = Awaited<ReturnType<typeof createWorkbookEditor>>;

const UNIT = 'workbook';
const MUTATION = 2;
/** The id of the hidden field through which the editor receives the keyboard, for selected cells and for the open one. */
export const CELL_INPUT = `__editor_${DOCS_NORMAL_EDITOR_UNIT_ID_KEY}`;
const PLACEHOLDER = '[data-u-comp^="workbench-skeleton"]';
const PLACEHOLDER_CHECK_MS = 20;
const TYPING_CHECK_MS = 100;

const LOCALES = {
  ko: {
    type: LocaleType.KO_KR,
    load: () =>
      Promise.all([
        import('@univerjs/preset-sheets-core/locales/ko-KR'),
        import('@univerjs/preset-sheets-conditional-formatting/locales/ko-KR'),
        import('@univerjs/preset-sheets-find-replace/locales/ko-KR'),
      ]),
  },
  en: {
    type: LocaleType.EN_US,
    load: () =>
      Promise.all([
        import('@univerjs/preset-sheets-core/locales/en-US'),
        import('@univerjs/preset-sheets-conditional-formatting/locales/en-US'),
        import('@univerjs/preset-sheets-find-replace/locales/en-US'),
      ]),
  },
};

showGeneralNumbers();
moveFixedReferencesOfRules();
selectClickedHeaders();
holdLinkedImages();

export async function createWorkbookEditor(options: WorkbookEditorOptions) {
  const { container, isDark, onChange, onStartTyping } = options;
  const { type: locale, load } = LOCALES[options.language];
  const editorTexts = mergeLocales(...(await load()).map((file) => file.default));
  const menuTexts = options.language === 'ko' ? correctKoreanTexts(editorTexts) : editorTexts;
  const texts = {
    ...explainReadOnly(explainMergedCells(menuTexts, options.mergedCellsText), options.readOnlyTexts),
    // The editor looks for the name of its toolbar here, but has no text for it.
    ribbon: { start: options.toolbarName },
  };
  await untilTextComposed();
  const worker = createFormulaWorker(
    () => new Worker(new URL('./formulaWorker.ts', import.meta.url), { type: 'module' }),
  );
  const { univer, univerAPI: api } = createUniver({
    locale,
    locales: { [locale]: texts },
    theme: EDITOR_THEME,
    darkMode: isDark,
    presets: [
      UniverSheetsCorePreset({
        container,
        ribbonType: 'simple',
        menu: HIDDEN_ENTRIES,
        // Otherwise, the left arrow key in cell A1 leads to Z1000, and the user continues to type there.
        sheets: { allowArrowKeyWrapOnSheetBoundary: false },
        // The stored results may be older than the last entry, for example if the program was killed.
        formula: { initialFormulaComputing: CalculationMode.FORCED },
        workerURL: worker.port,
      }),
      UniverSheetsConditionalFormattingPreset(),
      UniverSheetsFindReplacePreset(),
    ],
  });
  // Estimates are in won in every language, so the currency button must not switch to dollars in English.
  univer.__getInjector().get(RegionService).setRegion(LocaleType.KO_KR);
  const units = univer.__getInjector().get(IUniverInstanceService);
  const columns = widenForNumbers(api);
  askBeforeLoadingImages(univer.__getInjector(), options.onLinkedImages);
  const calculations = createWorkerClient<CalculationTasks>(
    () => new Worker(new URL('./calculationWorker.ts', import.meta.url), { type: 'module' }),
  );
  let hasChanged = false;
  let hasWorkbook = false;
  let opened: WorkbookSnapshot | null = null;
  let isEditable = true;
  /** True if the sheet becomes read-only as soon as the open cell is finished. */
  let isLockWaiting = false;
  let isDisposed = false;
  let isOutdated = false;
  /** Whether the last snapshot says that its results are old. */
  let isMarked = false;
  let whenSorted: () => Promise<unknown> = () => Promise.resolve();
  /** What the user has typed into the open cell. */
  let typedText = '';
  const editablePoint = new WorkbookEditablePermission(UNIT).id;

  // The editor initializes its own permissions shortly after showing a workbook, which would unlock one that another
  // user is editing.
  const permissions = univer.__getInjector().get(IPermissionService);
  permissions.permissionPointUpdate$.subscribe(({ id, value }) => {
    if (id === editablePoint && value !== isEditable) permissions.updatePermissionPoint(id, isEditable);
  });

  function snapshot(): WorkbookSnapshot {
    const saved = withStoredResources(api.getActiveWorkbook()?.save() as unknown as WorkbookSnapshot, opened);
    // Without the mark, a card would show old sums as new ones if the calculation never ends.
    isMarked = isOutdated || isCalculating(univer.__getInjector());
    return { ...saved, hasOldResults: isMarked || undefined };
  }

  const stopWatching = endLongCalculations(univer.__getInjector(), worker, {
    workbook: () => api.getActiveWorkbook()?.getWorkbook(),
    onEnd(isCanceled) {
      isOutdated = isCanceled;
      options.onOutdated(isOutdated);
      // While a newer version waits, these changes belong to the old one.
      if (hasChanged && !newerVersion.isWaiting() && isMarked !== isOutdated) onChange(snapshot);
    },
  });

  const newerVersion = createNewerVersion(api, {
    container,
    snapshot,
    replace(workbook) {
      replace(workbook);
      // A new workbook is editable by default.
      api.getActiveWorkbook()?.setEditable(isEditable);
    },
    isEditable: () => isEditable,
    onNotEntered: options.onNotEntered,
  });
  const isWorkbookChange = ({ id, type }: { id: string; type?: number }) => type === MUTATION && !id.startsWith('doc.');
  // The editor's own permissions don't cover undo and redo, nor the sizes of rows and columns.
  api.addEvent(api.Event.BeforeCommandExecute, (command) => {
    if (isWorkbookChange(command) && !command.options?.onlyLocal) command.cancel = !isEditable;
  });
  api.addEvent(api.Event.CommandExecuted, (command) => {
    const { id, params, options: origin } = command;
    if (!isWorkbookChange(command) || newerVersion.isWaiting()) return;
    // Results of formulas are also stored, but only after an edit, so that opening a sheet doesn't save it.
    if (origin?.onlyLocal && !(hasChanged && origin.applyFormulaCalculationResult)) return;
    hasChanged = true;
    columns.noteChange(id, params);
    onChange(snapshot);
  });
  function applyEditable(editable: boolean): void {
    isLockWaiting = false;
    isEditable = editable;
    api.getActiveWorkbook()?.setEditable(editable);
  }

  // Don't lock the sheet before the editor has stored the typed text: a read-only sheet would refuse it. If the text is a
  // change, `setEditable(true)` is called first, because the user has to choose between two versions.
  api.addEvent(api.Event.SheetEditEnded, () => void setTimeout(() => isLockWaiting && applyEditable(false)));
  api.addEvent(api.Event.SheetEditStarted, () => {
    typedText = '';
    onStartTyping();
  });
  api.addEvent(api.Event.SheetEditChanging, ({ value }) => {
    typedText = value.toPlainText().trim();
  });
  // If a colleague edited the sheet meanwhile, the side panel would close, and a half-written conditional format would be lost.
  container.addEventListener('click', ({ target }) => {
    if (isEditable && target instanceof Element && target.closest('[data-u-comp="sidebar"]')) onStartTyping();
  });

  function focus(): void {
    // Otherwise, what is typed into an open formula after a click on a tab would be lost.
    const openCell =
      api.getActiveWorkbook()?.isCellEditing() && univer.__getInjector().get(IEditorService).getFocusEditor();
    if (openCell) {
      openCell.focus();
      return;
    }
    // The editor ignores a workbook that is focused already.
    units.focusUnit(null);
    units.focusUnit(UNIT);
  }
  // After a start, the first editor needs some seconds until its cells receive the keyboard. Letters that are typed
  // before would be lost, and Tab and Enter would press a hidden button, such as the one that duplicates the sheet.
  const { promise: hasKeyboard, resolve: setReady } = Promise.withResolvers<void>();
  container.addEventListener('focusin', () => setReady(), { once: true });
  api.addEvent(api.Event.LifeCycleChanged, ({ stage }) => {
    if (stage === api.Enum.LifecycleStages.Steady) setReady();
  });
  // A placeholder covers the cells a little longer. A click on it would take the keyboard from them.
  const ready = hasKeyboard.then(async () => {
    while (!isDisposed && container.querySelector(PLACEHOLDER)) await pause(PLACEHOLDER_CHECK_MS);
  });
  void ready.then(() => keepOpenTabVisible(container));
  // After the user has typed into a field of a side panel, such as the formula of a conditional format, the editor still
  // considers that field focused. Text typed into the cells would then appear in the formula bar, but never be stored.
  container.addEventListener('focusin', ({ target }) => {
    if (!(target instanceof Element) || target.id !== CELL_INPUT) return;
    // While a workbook is replaced, only `replace` may focus the new one.
    queueMicrotask(() => {
      if (!isDisposed) units.focusUnit(UNIT);
    });
  });
  // After Enter in the name box, the editor would return to that field, and it would receive what is meant for the cell.
  const layout = univer.__getInjector().get(ILayoutService);
  const giveBackFocus = layout.focus.bind(layout);
  layout.focus = (unitId) =>
    giveBackFocus(unitId ?? (document.activeElement?.closest('[data-u-comp="defined-name"]') ? UNIT : undefined));
  container.addEventListener('invalid', ({ target }) => {
    if (target instanceof HTMLInputElement) options.onNameRefused(target.value);
  });
  // After renaming a tab, or if a button disappears with its panel, nothing would have the focus, and typing would be lost.
  // Cells are edited in another element.
  container.addEventListener('focusout', ({ target }) => {
    setTimeout(() => {
      const isDone = target instanceof HTMLSpanElement || (target instanceof Node && !target.isConnected);
      if (isDone && container.isConnected && document.activeElement === document.body) focus();
    });
  });

  // A click on the tab of the open sheet takes the keyboard from the cells, and typing would be lost. The same is true for a
  // right click, also after its menu has closed.
  const isTab = ({ target }: Event) => target instanceof Element && target.closest('[role="tab"]') !== null;
  const isRenaming = () => document.activeElement instanceof HTMLSpanElement;
  for (const type of ['click', 'contextmenu'])
    container.addEventListener(type, (event) => {
      if (isTab(event) && !isRenaming()) focus();
    });
  // After Escape, the last menu of the toolbar moves the keyboard from the cells to its button.
  container.addEventListener('focusin', ({ target, relatedTarget }) => {
    const isMenu =
      target instanceof Element && target.matches('[data-u-comp="ribbon-toolbar"] [aria-haspopup="dialog"]');
    if (isMenu && relatedTarget instanceof Element && relatedTarget.id.startsWith('__editor_')) setTimeout(focus);
  });
  // The editor only renames a tab if it was open before the double click.
  container.addEventListener('dblclick', (event) => {
    const subUnitId = api.getActiveWorkbook()?.getActiveSheet().getSheetId();
    if (isTab(event) && !isRenaming()) void api.executeCommand(RenameSheetOperation.id, { subUnitId });
  });

  /**
   * Commits the text of the cell that is being edited. The editor stores it before this call returns. The promise
   * resolves when the results of all formulas are up to date.
   */
  async function finishTyping(): Promise<void> {
    const ending = api.getActiveWorkbook()?.endEditingAsync(true);
    newerVersion.showIfFinished();
    await ending;
    // Otherwise, an exported file would have the old order, and a user who finishes editing would lose the sorting.
    await whenSorted();
    if (!isDisposed) await whenCalculated(univer.__getInjector());
  }

  function replace(workbook: WorkbookSnapshot): void {
    const place = hasWorkbook ? placeIn(api.getActiveWorkbook()) : null;
    // Otherwise, the editor considers the new workbook focused already and ignores the keyboard.
    units.focusUnit(null);
    api.disposeUnit(UNIT);
    hasChanged = false;
    opened = workbook;
    // The editor changes the object that it receives, so pass a copy.
    const shown = structuredClone(withinSheetLimits(workbook));
    clearEmptyTexts(shown);
    for (const { cellData } of Object.values(shown.sheets)) separateFilledFormulas(cellData);
    // The locale decides how dates are typed and shown. Without one, the names of weekdays would be Chinese.
    api.createWorkbook({ ...shown, id: UNIT, locale } as unknown as Partial<IWorkbookData>);
    // The editor creates its services with the first workbook.
    if (!hasWorkbook) {
      keepFormulasWhole(univer.__getInjector());
      keepUndoOfLargeTabs(univer.__getInjector());
      storeFilledFormulas(univer.__getInjector());
      fillSelectionsWithKey(univer.__getInjector());
      keepSelectionAfterCopyKeys(univer.__getInjector());
      copySingleNumbers(univer.__getInjector());
      continueKoreanNames(univer.__getInjector());
      continuePatterns(univer.__getInjector());
      correctNumberFormats(univer.__getInjector(), columns.noteFormat);
      showAmountsInKorean(univer.__getInjector());
      editInOwnFormat(univer.__getInjector());
      keepPlainTexts(univer.__getInjector());
      readTypedCells(univer.__getInjector(), options.language);
      readPastedCells(univer.__getInjector(), options.language);
      pasteIntoMergedCells(univer.__getInjector());
      keepFormatOfPastedLines(univer.__getInjector());
      keepTypedLists(univer.__getInjector());
      formatNewFormulas(univer.__getInjector());
      correctInsertedFunctions(univer.__getInjector());
      calculateAgainAfterRenaming(univer.__getInjector());
      refuseOutdatedSuggestions(univer.__getInjector());
      addJumpKeys(api, univer.__getInjector());
      addLineKeys(univer.__getInjector());
      selectMergedCells(univer.__getInjector());
      selectCellInShownTabs(univer.__getInjector());
      readSelectedCellAgain(univer.__getInjector());
      addCellsAtEnd(univer.__getInjector(), () => isEditable);
      forgetOldTabStarts(univer.__getInjector());
      startArrowsAtFormula(univer.__getInjector());
      ignoreDoubleClicksInFormulas(univer.__getInjector());
      openClickedLinks(univer.__getInjector());
      fixReferencesWithKey(univer.__getInjector());
      keepResultsOfUnknownFunctions(univer.__getInjector());
      dropResultsOfMovedFormulas(univer.__getInjector());
      keepCopiedValues(univer.__getInjector(), options.onCutCopied);
      keepCopiedTexts(univer.__getInjector());
      keepPastedCellsEmpty(univer.__getInjector());
      keepPastedLines(univer.__getInjector());
      pastePendingCopy(univer.__getInjector());
      keepSelectionAfterPaste(univer.__getInjector());
      pasteWithMenuAsWithKeys(univer.__getInjector());
      reportFailedPaste(univer.__getInjector(), options.onPasteFailed);
      reportPastedImages(univer.__getInjector(), options.onPastedImages);
      emptyCoveredCells(univer.__getInjector());
      keepMovedReferences(univer.__getInjector());
      keepTabsInRules(univer.__getInjector());
      separateCopiedTabs(univer.__getInjector());
      addNewRowsToTotals(univer.__getInjector(), options.onPasteChecked);
      keepMergedTexts(univer.__getInjector());
      removeAllSelected(univer.__getInjector());
      drawAllBorders(univer.__getInjector());
      keepHighlightsOutOfInsertedCells(univer.__getInjector());
      correctStatistics(univer.__getInjector());
      replaceShownTexts(univer.__getInjector(), options.language);
      searchBeforeReplacing(univer.__getInjector());
      selectFoundCells(univer.__getInjector());
      keepDialogsInWindow(univer.__getInjector(), container);
      keepSortedReferences(univer.__getInjector());
      whenSorted = addSortMenu(api, univer.__getInjector(), {
        texts: options.sortTexts,
        isEditable: () => isEditable,
        async keepsResults(workbook, sorting) {
          const isKept = await withSlowNotice(options.sortTexts.running, () =>
            calculations.run('checkSorting', { workbook, sorting }),
          ).catch((error) => {
            console.warn('[sheets] a sorting could not be checked:', error);
            return null;
          });
          // Otherwise, the text that is being typed would be stored in the row of another item.
          while (!isDisposed && api.getActiveWorkbook()?.isCellEditing()) await pause(TYPING_CHECK_MS);
          return isKept;
        },
        onRefused: options.onSortRefused,
      });
      copyLateResults(univer.__getInjector());
      markOtherTabs(api, univer.__getInjector(), container);
      finishCellAtControls(univer.__getInjector(), container);
      selectClickedValues(container);
    }
    hasWorkbook = true;
    units.focusUnit(UNIT);
    if (place) returnTo(place, api.getActiveWorkbook());
  }

  return {
    /** A newer version of the same workbook appears at the place where the user was reading, after the open cell is finished. */
    show(workbook: WorkbookSnapshot): void {
      if (!hasWorkbook || !newerVersion.waitForTyping(workbook)) replace(workbook);
    },

    /** If the user is typing, for example because somebody else has just started to edit, they can finish the open cell. */
    setEditable(editable: boolean): void {
      isLockWaiting = !editable && api.getActiveWorkbook()?.isCellEditing() === true;
      if (!isLockWaiting) applyEditable(editable);
    },

    /** Call it before the sheet closes because the user has lost access. */
    cancelTyping(): void {
      // Only the user finishes a cell. Otherwise, somebody who is removed from the project while typing 250000 would have
      // the amount 2 in the copy of the sheet.
      if (api.getActiveWorkbook()?.isCellEditing()) {
        void api.getActiveWorkbook()?.endEditingAsync(false);
        if (typedText) options.onNotEntered(typedText, 'readOnly');
      }
      applyEditable(false);
    },

    /** Resolves when the cells receive the keyboard and clicks. */
    ready,

    /** Types into the selected cell again, after the user has used a text field of the page. */
    focus,

    setDark: (isNowDark: boolean) => api.toggleDarkMode(isNowDark),

    finishTyping,

    snapshot,

    /**
     * Returns whether the stored results can be outdated although all edits are saved. Only users who can edit the sheet can
     * save the new ones.
     */
    hasNewResults(): boolean {
      // A formula that was ended once would take as long again.
      if (isOutdated) return false;
      // A slow calculation ends after the edit was saved. When the user leaves before that, its results would be lost.
      if (isEditable && hasChanged) return isCalculating(univer.__getInjector());
      const shown = api.getActiveWorkbook()?.getWorkbook();
      return isEditable && Boolean(opened && shown && (opened.hasOldResults || hasNewResults(opened, shown)));
    },

    hasSeveralTabs: () => visibleTabs(api).length > 1,

    /** Returns what the open tab shows, or all tabs, for printing. */
    printedSheets: (options: { allTabs: boolean }) => readPrintedSheets(api, options),

    dispose(): void {
      isDisposed = true;
      columns.dispose();
      stopWatching();
      univer.dispose();
      worker.terminate();
      calculations.stop();
    },
  };
}

type ShownWorkbook = ReturnType<FUniver['getActiveWorkbook']>;

function placeIn(workbook: ShownWorkbook) {
  const sheet = workbook?.getActiveSheet();
  if (!sheet) return null;
  const { sheetViewStartRow: row, sheetViewStartColumn: column } = sheet.getScrollState();
  return {
    sheetId: sheet.getSheetId(),
    selected: sheet.getActiveRange()?.getRange(),
    zoom: sheet.getZoom(),
    row,
    column,
  };
}

function returnTo(
  { sheetId, selected, zoom, row, column }: NonNullable<ReturnType<typeof placeIn>>,
  workbook: ShownWorkbook,
): void {
  const sheet = workbook?.getSheetBySheetId(sheetId);
  if (!workbook || !sheet) return;
  workbook.setActiveSheet(sheet);
  sheet.zoom(zoom);
  const isInside = selected && selected.endRow < sheet.getMaxRows() && selected.endColumn < sheet.getMaxColumns();
  if (isInside) sheet.getRange(selected).activate();
  sheet.scrollToCell(row, column);
}
