import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';

/** Keeps the board and the window open until the work has finished, because closing them would lose its result. */
export function finishOnBoard<Result>(
  { assets }: Pick<BoardCanvasCore, 'assets'>,
  work: () => Promise<Result>,
): Promise<Result> {
  return assets.bringIn ? assets.bringIn(work) : work();
}
