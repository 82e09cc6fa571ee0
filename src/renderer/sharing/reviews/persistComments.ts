import type { StoreApi } from 'zustand/vanilla';
import { createDebouncedRun } from '../../../shared/async/debouncedRun.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import { windowClose } from '../../platform/closing/index.ts';
import { createDrafts, type Drafts } from '../../platform/drafts/drafts.ts';

const SAVE_TIMES = { delayMs: 500, maxWaitMs: 2_000 };
const UNSENT = ' unsent ';

/**
 * Returns the name of the draft of a new comment that could not be sent. Only this window knows the position of the
 * comment, so the next window offers its text in the draft of the board.
 */
export const unsentDraftName = (boardId: string, threadId: string) => `${boardId}${UNSENT}${threadId}`;

const persistedKeyOf = (key: string) => key.split(UNSENT, 1)[0] ?? key;

/**
 * Persists the texts of unsent comments on this computer. Otherwise, they would be lost when the window closes. The
 * returned function reads the text of an earlier window, but only once: later, the store has the latest text.
 */
export function persistComments(
  store: StoreApi<Readonly<Record<string, { words: string }>>>,
  drafts: Pick<Drafts, 'of'> = createDrafts('review-comment'),
): (key: string) => Promise<string> {
  const known = new Set<string>();
  const changed = new Set<string>();
  let running = Promise.resolve();
  const saving = createDebouncedRun(() => void save(), SAVE_TIMES);

  const persistedWords = (persistedKey: string) =>
    Object.entries(store.getState())
      .filter(([key, { words }]) => persistedKeyOf(key) === persistedKey && words.trim() !== '')
      .map(([, { words }]) => words)
      .join('\n\n');

  function save(): Promise<void> {
    saving.cancel();
    // One after another, so that an older text can't overwrite a newer one.
    running = running.then(async () => {
      for (const key of changed) {
        changed.delete(key);
        const words = persistedWords(key);
        await (words ? drafts.of(key).write(words) : drafts.of(key).remove());
      }
    });
    return running;
  }

  store.subscribe((now, before) => {
    for (const [key, { words }] of Object.entries(now)) {
      if (words === (before[key]?.words ?? '')) continue;
      known.add(persistedKeyOf(key));
      changed.add(persistedKeyOf(key));
      saving.schedule();
    }
  });
  windowClose.holdWork({ freeze() {}, thaw() {}, drain: save });

  return async (key) => {
    if (known.has(persistedKeyOf(key))) return '';
    known.add(key);
    const words = textOf(await drafts.of(key).read());
    // The user may have typed something else in the meantime.
    return store.getState()[key]?.words ? '' : words;
  };
}
