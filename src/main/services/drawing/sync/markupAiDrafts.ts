/** The AI slide drafts that are stored on the server until a board uses them. This computer stores none of them. */
import { randomUUID } from 'node:crypto';
import type { MarkupAiDraftSummary } from '../../../../shared/drawing/slideDraft/draftSummary.ts';
import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, listOf, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { cutText } from '../../../../shared/records/texts.ts';
import { isSameAccount } from '../../../supabase/auth/accountGuard.ts';
import { getUserScopedDataContext } from '../../../supabase/userDataClient.ts';
import type { MarkupAiDrafts } from '../syncContract.ts';
import { callProcedure, type ServerCallOptions, serverError } from './serverCalls.ts';
import { ACCOUNT_CHANGED } from './syncCodes.ts';

/**
 * Accepts lower-case hex digits only, so the same id in upper case is refused.
 */
const DRAFT_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/;
const BOARD_ID = /^[\w-]{1,128}$/;
/**
 * The prefix tells document ids from page ids, and at least one character must follow it:
 * `drawing_1` fits, `drawing_` does not.
 */
const DOCUMENT_ID = /^drawing_[\w-]{1,120}$/;
const PAGE_ID = /^page_[\w-]{1,120}$/;

/**
 * Every operation checks its ids first, then goes through `call`, then picks the fields of its
 * answer. The default session id is created once per instance, so a draft must be released,
 * finished or discarded through the instance that claimed it, or through one given the same id.
 */
export function createMarkupAiDrafts({
  getContext = getUserScopedDataContext,
  sessions,
  sessionId = randomUUID(),
}: ServerCallOptions & { sessionId?: string } = {}): MarkupAiDrafts & { sessionId: string } {
  /** Adds the session id, because a claimed draft belongs to the session that claimed it. */
  async function call(payload: LooseRecord, procedure: string, parameters: LooseRecord): Promise<LooseRecord> {
    // The payload names the account that the request was made for. Without it there is nothing to
    // compare with, so the request counts as one for a changed account.
    const expectedUserId = textOf(payload.expectedAccountUserId);
    if (!expectedUserId) throw codedError(ACCOUNT_CHANGED);
    const account = await getContext();
    if (account.error !== undefined) throw codedError(account.error);
    // Runs once before the call and is also passed to `callProcedure`, because the user can switch
    // accounts while the call is under way. The answer for one account must not reach another.
    const assertAccountCurrent = () => {
      if (!isSameAccount(expectedUserId, account.expectedAccountScope, sessions)) throw codedError(ACCOUNT_CHANGED);
    };
    assertAccountCurrent();
    // The session id comes last, so that no parameter of the same name can replace it.
    const named = { ...parameters, p_session_id: sessionId };
    const answer = await callProcedure(account.client, procedure, named, assertAccountCurrent);
    // An empty message is replaced by the operation's own error code.
    if (answer.success !== true) throw new Error(answer.error === '' ? '' : serverError(answer));
    return answer;
  }

  return Object.freeze({
    sessionId,

    list: answering('markup_ai_drafts_list_failed', async (payload) => {
      // A malformed id throws here, before anything is sent.
      const p_board_id = checkedId(payload.boardId, BOARD_ID);
      const { drafts } = await call(payload, 'rpc_markup_ai_drafts_list_v2', { p_board_id });
      // `summaryOf` returns a list with one summary or none, so `flatMap` drops the damaged rows
      // without affecting the others.
      return { drafts: listOf(drafts).map(recordOf).flatMap(summaryOf) };
    }),

    claim: answering('markup_ai_draft_claim_failed', async (payload) => {
      const draftId = checkedId(payload.draftId, DRAFT_ID);
      const answer = await call(payload, 'rpc_markup_ai_draft_claim', { p_draft_id: draftId });
      // `pageTarget` would turn a damaged document id into null, and the draft for a page would
      // then look like a separate document. The list skips such a row; a claim has only this one
      // draft, so it fails.
      if (hasDamagedTarget(answer)) throw codedError('invalid_request');
      const { boardId, title, draft } = answer;
      return { draftId, boardId: boardId as string, title: title as string, draft, ...pageTarget(answer) };
    }),

    release: answering('markup_ai_draft_release_failed', async (payload) => {
      await call(payload, 'rpc_markup_ai_draft_release', { p_draft_id: checkedId(payload.draftId, DRAFT_ID) });
      return {};
    }),

    finish: answering('markup_ai_draft_finish_failed', async (payload) => {
      const draftId = checkedId(payload.draftId, DRAFT_ID);
      const documentId = checkedId(payload.documentId, DOCUMENT_ID);
      await call(payload, 'rpc_markup_ai_draft_finish', { p_draft_id: draftId, p_document_id: documentId });
      return { draftId, documentId };
    }),

    discard: answering('markup_ai_draft_discard_failed', async (payload) => {
      const draftId = checkedId(payload.draftId, DRAFT_ID);
      await call(payload, 'rpc_markup_ai_draft_discard', { p_draft_id: draftId });
      return { draftId };
    }),
  });
}

/**
 * Turns an operation into one that reports its failures in the answer instead of throwing.
 * `recordOf` runs inside the `try` too, so a failure there is also reported.
 */
function answering<Fields>(fallback: string, operation: (payload: LooseRecord) => Promise<Fields>) {
  return async (payload: unknown) => {
    try {
      return { ok: true as const, ...(await operation(recordOf(payload))) };
    } catch (failure) {
      // `||` rather than `??`, because the message can be an empty string: a claim answered with
      // `error: ''` ends as `markup_ai_draft_claim_failed`.
      return { ok: false as const, error: messageOf(failure) || fallback };
    }
  };
}

/**
 * Returns the text that was tested, not the raw value. A board id of ` board_1 ` is therefore sent
 * as `board_1`.
 */
function checkedId(value: unknown, form: RegExp): string {
  const id = textOf(value);
  if (!form.test(id)) throw codedError('invalid_request');
  return id;
}

/**
 * Only the id and the target decide whether a row is kept. Other damaged fields get a default: a
 * page count of `many` is NaN as a number and becomes 0.
 */
function summaryOf(row: LooseRecord): MarkupAiDraftSummary[] {
  const { id, title, clientName, pageCount, createdAt, busy } = row;
  // Skip drafts with a damaged target. Otherwise the draft for one page would become a separate document.
  if (!matches(id, DRAFT_ID) || hasDamagedTarget(row)) return [];
  return [
    {
      ...pageTarget(row),
      id,
      title: typeof title === 'string' ? cutText(title, 200) : '',
      clientName: typeof clientName === 'string' ? cutText(clientName, 120) : 'AI',
      pageCount: Number(pageCount) || 0,
      createdAt: typeof createdAt === 'string' ? createdAt : null,
      busy: busy === true,
    },
  ];
}

/**
 * Null and undefined are not damage: they mean that the draft has no target document. A value such
 * as 5 or `damaged` is.
 */
function hasDamagedTarget({ documentId }: LooseRecord): boolean {
  return documentId !== null && documentId !== undefined && !matches(documentId, DOCUMENT_ID);
}

/**
 * A page id counts only together with a valid document id. A malformed page id does not invalidate
 * the target: `drawing_1` with the page `first` keeps the document and gets a null `afterPageId`.
 */
function pageTarget({ documentId, afterPageId }: LooseRecord) {
  const target = matches(documentId, DOCUMENT_ID) ? documentId : null;
  return { documentId: target, afterPageId: target && matches(afterPageId, PAGE_ID) ? afterPageId : null };
}

/**
 * Tests the value as it is, without the trimming that `checkedId` gets from `textOf`, so spaces
 * around an id make it fail.
 */
function matches(value: unknown, form: RegExp): value is string {
  return typeof value === 'string' && form.test(value);
}
