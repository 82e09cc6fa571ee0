/**
 * Reports to the server which slides were created from an AI draft. The server then deletes the draft, so the slides
 * are the only copy.
 */
import { pause } from '../../../../shared/async/pause.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import type { callDrawings } from '../session/drawingCalls.ts';

interface FinishedDraft {
  draftId: string;
  documentId: string;
  expectedAccountUserId: string;
}

const ATTEMPTS = 3;
const BASE_DELAY_MS = 1_000;

/** Returns "taken" if another computer has opened the draft in the meantime. */
export async function finishSlideDraftWithRetry(
  ask: typeof callDrawings,
  finished: FinishedDraft,
  sleep = pause,
): Promise<'done' | 'taken' | 'failed'> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      await ask('drawing-document:ai-draft-finish', finished);
      return 'done';
    } catch (error) {
      const code = codeOf(error);
      if (code === 'markup_ai_draft_not_claimed') return 'taken';
      if (code === 'drawing_document_account_changed' || attempt === ATTEMPTS) {
        console.warn('[slides] the server still keeps a draft that was opened:', messageOf(error));
        return 'failed';
      }
      await sleep(BASE_DELAY_MS * attempt);
    }
  }
}

const MEMORY_KEY = 'sorn.slidesOfDrafts';
const MOST_DRAFTS = 50;

/**
 * Returns the slides whose draft still exists on the server. Otherwise, opening such a draft again would create the
 * slides twice.
 */
export function readDraftDocumentMemory(): Record<string, { userId: string; documentId: string }> {
  try {
    const stored = Object.entries(recordOf(JSON.parse(localStorage.getItem(MEMORY_KEY) ?? '{}')));
    const entries = stored.slice(0, MOST_DRAFTS).map(([draftId, entry]) => {
      const { userId, documentId } = recordOf(entry);
      return [draftId, { userId: textOf(userId), documentId: textOf(documentId) }] as const;
    });
    return Object.fromEntries(
      entries.filter(([, { userId, documentId }]) => userId && /^drawing_[\w-]{1,120}$/.test(documentId)),
    );
  } catch {
    return {};
  }
}

export function rememberDraftDocument(draftId: string, made: { userId: string; documentId: string } | null): void {
  const { [draftId]: _before, ...others } = readDraftDocumentMemory();
  try {
    localStorage.setItem(MEMORY_KEY, JSON.stringify({ ...(made && { [draftId]: made }), ...others }));
  } catch {
    // The entry is only needed if the server cannot be reached now.
  }
}
