import { typeOnBoards } from './board.ts';
import type { TypingDesk } from './desk.ts';
import { typeInEstimates } from './estimate.ts';
import { typeInPages } from './pages.ts';
import type { TypingOptions } from './run.ts';
import { typeInSchedule } from './schedule.ts';
import { typeInSheets } from './sheet.ts';
import { typeInSlides } from './slides.ts';
import { typeInBoardTables, typeInPageTables } from './tables.ts';

/** Each returns a description of the rounds that ended with unexpected content. */
export const TYPING_EDITORS: Record<string, (desk: TypingDesk, options: TypingOptions) => Promise<string[]>> = {
  sheets: typeInSheets,
  estimates: typeInEstimates,
  board: typeOnBoards,
  schedule: typeInSchedule,
  pages: typeInPages,
  slides: typeInSlides,
  'board tables': typeInBoardTables,
  'page tables': typeInPageTables,
};
