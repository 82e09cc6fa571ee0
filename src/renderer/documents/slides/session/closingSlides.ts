import { pause } from '../../../../shared/async/pause.ts';

/** Longer than it takes to save a page and its thumbnail on a busy computer. */
const PATIENCE_MS = 2_000;

const closing = new Set<Promise<unknown>>();

/** Notes slides that are still being saved after the user has left them. */
export function noteClosingSlides(saved: Promise<unknown>): void {
  const done = saved.catch(() => {}).then(() => void closing.delete(done));
  closing.add(done);
}

/** Call this before reading a list of slides. Otherwise it would contain the previous thumbnail. */
export async function waitForClosingSlides(): Promise<void> {
  if (closing.size > 0) await Promise.race([Promise.all(closing), pause(PATIENCE_MS)]);
}
