import type { TypingDesk } from '../typing/desk.ts';
import { walkedBoard } from './board.ts';
import type { WalkedEditor } from './walk.ts';

export const WALKED_EDITORS: Record<string, (desk: TypingDesk) => WalkedEditor> = {
  board: walkedBoard,
};
