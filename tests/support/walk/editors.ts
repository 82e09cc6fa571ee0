/*
 * Gives each editor a name and the function that prepares it for a walk, so that a caller can look
 * one up and use them all in the same way.
 */
import type { TypingDesk } from '../typing/desk.ts';
import { walkedBoard } from './board.ts';
import { walkedImage } from './image.ts';
import { walkedPages } from './pages.ts';
import { walkedPrompts } from './prompts.ts';
import { walkedSchedule } from './schedule.ts';
import { walkedSheets } from './sheets.ts';
import { walkedSlides } from './slides.ts';
import { walkedTools } from './tools.ts';
import { walkedTours } from './tours.ts';
import type { WalkedEditor } from './walk.ts';

/**
 * An entry may return a promise, as walkedTours does because it opens a window first, so callers
 * have to await the result.
 */
export const WALKED_EDITORS: Record<string, (desk: TypingDesk) => WalkedEditor | Promise<WalkedEditor>> = {
  board: walkedBoard,
  image: walkedImage,
  pages: walkedPages,
  prompts: walkedPrompts,
  schedule: walkedSchedule,
  sheets: walkedSheets,
  slides: walkedSlides,
  tools: walkedTools,
  tours: walkedTours,
};
