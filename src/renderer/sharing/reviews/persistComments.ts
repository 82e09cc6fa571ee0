import type { StoreApi } from 'zustand/vanilla';
import { createDebouncedRun } from '../../../shared/async/debouncedRun.ts';
import { listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { windowClose } from '../../platform/closing/index.ts';
import { createDrafts, type Drafts } from '../../platform/drafts/drafts.ts';
import type { NewReviewComment } from './boardReview.ts';

const SAVE_TIMES = { delayMs: 500, maxWaitMs: 2_000 };
/** How long a window that is being closed waits for comments that are still being sent. */
const MAX_SEND_WAIT_MS = 5_000;
const UNSENT = ' unsent ';

/**
 * Returns the name of the draft of a new comment that could not be sent. Only this window knows the position of the
 * comment, so the next window offers its text in the draft of the board.
 */
export const unsentDraftName = (boardId: string, threadId: string) => `${boardId}${UNSENT}${threadId}`;

const persistedKeyOf = (key: string) => key.split(UNSENT, 1)[0] ?? key;

interface WrittenComment {
  words: string;
  photos?: readonly { assetId: string | null }[];
  ids?: NewReviewComment['ids'] | null;
}

interface CommentDraft extends WrittenComment {
  sending?: readonly WrittenComment[];
}

interface UnsentComment {
  words: string;
  /** The photos whose upload was complete. */
  assetIds: readonly string[];
  /**
   * The server may have the comment although its answer was lost. Without the ids, the next window would offer it again.
   * Null if the text consists of several comments.
   */
  ids: NewReviewComment['ids'] | null;
}

const NOTHING: UnsentComment = { words: '', assetIds: [], ids: null };

/** Includes the comments that are still being sent: if the window closes before the answer, they may be lost. */
function unsentOf(drafts: readonly CommentDraft[]): UnsentComment {
  const written = drafts
    .flatMap((draft) => [...(draft.sending ?? []), draft])
    .filter(({ words, photos = [] }) => words.trim() || photos.some(({ assetId }) => assetId));
  return {
    words: written.flatMap(({ words }) => (words.trim() ? words : [])).join('\n\n'),
    assetIds: written.flatMap(({ photos = [] }) => photos.flatMap(({ assetId }) => assetId ?? [])),
    ids: (written.length === 1 && written[0]?.ids) || null,
  };
}

const isSame = (one: UnsentComment, other: UnsentComment) =>
  one.words === other.words &&
  one.assetIds.join() === other.assetIds.join() &&
  one.ids?.commentId === other.ids?.commentId;

/**
 * Persists unsent comments on this computer. Otherwise, they would be lost when the window closes. The returned function
 * reads the comment of an earlier window, but only once: later, the store has the latest one.
 */
export function persistComments(
  store: StoreApi<Readonly<Record<string, CommentDraft>>>,
  drafts: Pick<Drafts, 'of'> = createDrafts('review-comment'),
): (key: string) => Promise<UnsentComment> {
  /**
   * The comments of earlier windows that no text field has restored yet. They are read before the first change is saved,
   * which would otherwise overwrite them, for example when a reply moves to the draft of the board.
   */
  const earlier = new Map<string, Promise<UnsentComment>>();
  const changed = new Set<string>();
  let running = Promise.resolve();
  const saving = createDebouncedRun(() => void save(), SAVE_TIMES);

  function readEarlier(persistedKey: string): Promise<UnsentComment> {
    const comment = earlier.get(persistedKey) ?? drafts.of(persistedKey).read().then(parseComment);
    earlier.set(persistedKey, comment);
    return comment;
  }

  async function persistedComment(persistedKey: string): Promise<UnsentComment> {
    const { words, assetIds, ids } = await readEarlier(persistedKey);
    const entries = Object.entries(store.getState()).filter(([key]) => persistedKeyOf(key) === persistedKey);
    const photos = assetIds.map((assetId) => ({ assetId }));
    return unsentOf([{ words, photos, ids }, ...entries.map(([, draft]) => draft)]);
  }

  function save(): Promise<void> {
    saving.cancel();
    // One after another, so that an older text can't overwrite a newer one.
    running = running.then(async () => {
      for (const key of changed) {
        changed.delete(key);
        const comment = await persistedComment(key);
        await (isSame(comment, NOTHING) ? drafts.of(key).remove() : drafts.of(key).write({ ...comment }));
      }
    });
    return running;
  }

  store.subscribe((now, before) => {
    for (const [key, draft] of Object.entries(now)) {
      if (draft === before[key] || isSame(unsentOf([draft]), unsentOf([before[key] ?? NOTHING]))) continue;
      void readEarlier(persistedKeyOf(key));
      changed.add(persistedKeyOf(key));
      saving.schedule();
    }
  });

  /** Otherwise, the next window would offer a comment as unsent that arrives while this one closes. */
  function untilSent(): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    const check = () => {
      if (Object.values(store.getState()).every(({ sending = [] }) => !sending.length)) resolve();
    };
    const unsubscribe = store.subscribe(check);
    const timer = setTimeout(resolve, MAX_SEND_WAIT_MS);
    check();
    return promise.finally(() => {
      unsubscribe();
      clearTimeout(timer);
    });
  }

  windowClose.holdWork({ freeze() {}, thaw() {}, drain: () => untilSent().then(save) });

  return async (key) => {
    if (key !== persistedKeyOf(key)) return NOTHING;
    const comment = readEarlier(key);
    earlier.set(key, Promise.resolve(NOTHING));
    return comment;
  };
}

function parseComment(saved: unknown): UnsentComment {
  const { words, assetIds, ids } = recordOf(saved);
  const [threadId, commentId] = [textOf(recordOf(ids).threadId), textOf(recordOf(ids).commentId)];
  return {
    // Earlier versions saved only the text.
    words: textOf(words) || textOf(saved),
    assetIds: listOf(assetIds).map(textOf).filter(Boolean),
    ids: commentId ? { threadId, commentId } : null,
  };
}
