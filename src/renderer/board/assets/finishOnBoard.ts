import type { BoardAssets } from './boardAssets.ts';

/** Keeps the board and the window open until the work has finished, because closing them would lose its result. */
export function finishOnBoard<Result>(
  { assets }: { assets: Pick<BoardAssets, 'bringIn'> },
  work: () => Promise<Result>,
): Promise<Result> {
  return assets.bringIn ? assets.bringIn(work) : work();
}
