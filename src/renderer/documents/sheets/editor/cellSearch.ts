/** Corrects which cells the editor searches, and which one is selected then. */
import { SheetsFindReplaceController } from '@univerjs/preset-sheets-find-replace';
import type { ICellData, Injector, Worksheet } from '@univerjs/presets';

export interface Match {
  replaceable: boolean;
  range: { range: { startRow: number; startColumn: number } };
}

interface Query {
  findString: string;
  /** Whether the user can also replace the text. */
  replaceRevealed: boolean;
}

interface Found {
  results: Match[];
}

/** Searches one workbook for one text. It is not public. */
export interface CellSearch {
  _findInRange: (sheet: Worksheet, query: Query, ...rest: unknown[]) => Found;
  _findInWorksheet: (sheet: Worksheet, query: Query, unitId: string) => Found;
  _findInSelections: (sheet: Worksheet, selections: unknown, query: Query, unitId: string) => Found;
  _getReplacedCellData: (
    match: Match,
    sheet: Worksheet,
    inFormulas: boolean,
    searched: string,
    replacement: string,
    flags: string,
  ) => ICellData | null;
  replace: (replacement: string) => Promise<boolean>;
  moveToNextMatch: (options?: { noFocus?: boolean }) => Match | null;
  /** Scrolls to the cell. */
  _focusMatch: (match: Match) => Promise<void>;
  /** Selects the cell that was found last. */
  focusSelection: () => void;
}

interface SearchController {
  _provider: { _injector: { createInstance: (...args: unknown[]) => CellSearch } };
}

/** The editor creates a search for each text. */
export function correctSearches(injector: Injector, correct: (search: CellSearch) => void): void {
  const { _provider: provider } = injector.get(SheetsFindReplaceController) as unknown as SearchController;
  const original = provider._injector;
  provider._injector = {
    createInstance(...args) {
      const search = original.createInstance(...args);
      correct(search);
      return search;
    },
  };
}

export function selectFoundCells(injector: Injector): void {
  correctSearches(injector, (search) => {
    // The dialog says that it searches the sheet, also while a column is selected. Only replacing is limited to the selection.
    let isLimited = false;
    const findInSelections = search._findInSelections.bind(search);
    const findInWorksheet = search._findInWorksheet.bind(search);
    search._findInSelections = (sheet, selections, query, unitId) => {
      if (!query.replaceRevealed) return search._findInWorksheet(sheet, query, unitId);
      isLimited = true;
      return findInSelections(sheet, selections, query, unitId);
    };
    search._findInWorksheet = (...sheet) => {
      isLimited = false;
      return findInWorksheet(...sheet);
    };
    // Only Escape would select the found cell. After a click on the X, typing would replace the cell selected before.
    const scrollTo = search._focusMatch.bind(search);
    search._focusMatch = async (match) => {
      await scrollTo(match);
      // A new selection starts a new search, so "Replace all" would then change the whole sheet.
      if (!isLimited) search.focusSelection();
    };
    // After a replacement, the editor would mark the next cell, but not scroll to it.
    let hasReplaced = false;
    const replace = search.replace.bind(search);
    search.replace = async (replacement) => {
      hasReplaced = await replace(replacement);
      return hasReplaced;
    };
    const moveToNext = search.moveToNextMatch.bind(search);
    search.moveToNextMatch = (options) => {
      const match = moveToNext(hasReplaced ? { ...options, noFocus: false } : options);
      hasReplaced = false;
      return match;
    };
  });
}
