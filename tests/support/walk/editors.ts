import type { TypingDesk } from '../typing/desk.ts';
import { walkedBoard } from './board.ts';
import { walkedImage } from './image.ts';
import { walkedPages } from './pages.ts';
import { walkedSchedule } from './schedule.ts';
import { walkedSlides } from './slides.ts';
import type { WalkedEditor } from './walk.ts';

export const WALKED_EDITORS: Record<string, (desk: TypingDesk) => WalkedEditor> = {
  board: walkedBoard,
  image: walkedImage,
  pages: walkedPages,
  schedule: walkedSchedule,
  slides: walkedSlides,
};
