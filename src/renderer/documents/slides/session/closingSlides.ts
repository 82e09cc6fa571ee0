import { pause } from '../../../../shared/async/pause.ts';

/** Longer than it takes to save a page and its thumbnail on a busy computer. */
const PATIENCE_MS = 2_000;

/** The saves that are still running, with the ids of their documents. */
const closing = new Map<Promise<unknown>, string>();

/** Notes slides that are still being saved after the user has left them. */
export function noteClosingSlides(documentId: string, saved: Promise<unknown>): void {
  const done = saved.catch(() => {}).then(() => void closing.delete(done));
  closing.set(done, documentId);
}

/**
 * Call this before reading a list of slides, or the slides with this id. Otherwise the answer would not contain the last
 * changes.
 */
export async function waitForClosingSlides(documentId?: string): Promise<void> {
  const saves = [...closing].filter(([, id]) => documentId === undefined || id === documentId).map(([done]) => done);
  if (saves.length > 0) await Promise.race([Promise.all(saves), pause(PATIENCE_MS)]);
}
