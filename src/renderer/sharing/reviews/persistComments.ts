import type { StoreApi } from 'zustand/vanilla';
import { createDebouncedRun } from '../../../shared/async/debouncedRun.ts';
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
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

interface CommentDraft {
  words: string;
  sending?: readonly { words: string }[];
}

/**
 * Persists the text of unsent comments on this computer. Otherwise, it would be lost when the window closes. The returned
 * function reads the text of an earlier window, but only once: later, the store has the latest one.
 */
export function persistComments(
  store: StoreApi<Readonly<Record<string, CommentDraft>>>,
  drafts: Pick<Drafts, 'of'> = createDrafts('review-comment'),
): (key: string) => Promise<string> {
  const restored = new Set<string>();
  const changed = new Set<string>();
  const saving = createDebouncedRun(() => void save(), SAVE_TIMES);

  async function save(): Promise<void> {
    saving.cancel();
    for (const key of changed) {
      changed.delete(key);
      const written = Object.entries(store.getState()).filter(([other]) => persistedKeyOf(other) === key);
      const comments = written.flatMap(([, draft]) => [...(draft.sending ?? []), draft]);
      const words = comments.flatMap((comment) => comment.words.trim() || []).join('\n\n');
      await (words ? drafts.of(key).write({ words }) : drafts.of(key).remove());
    }
  }

  store.subscribe((now, before) => {
    for (const key of Object.keys(now)) if (now[key] !== before[key]) changed.add(persistedKeyOf(key));
    saving.schedule();
  });
  windowClose.holdWork({ freeze() {}, thaw() {}, drain: save });

  return async (key) => {
    if (restored.has(key) || key !== persistedKeyOf(key)) return '';
    restored.add(key);
    return textOf(recordOf(await drafts.of(key).read()).words);
  };
}
