/*
 * Runs the draft operations against a faked client whose `rpc` gives one prepared answer, so each
 * test decides what the server says and whether the account is still current. The payload passes
 * through the real checks and the real call code, and the tests look at the resulting `ok` answer
 * or error code. The deadline test uses fake timers, which are reset after each test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { UserScopedDataContext } from '../../../supabase/userDataClient.ts';
import { createMarkupAiDrafts } from './markupAiDrafts.ts';

const DRAFT = '0f3a2c1e-5b7d-4c2a-9e8f-1a2b3c4d5e6f';
const scope = { userId: 'me', generation: 1 };

afterEach(() => vi.useRealTimers());

/**
 * `answer` may also be a promise: the async `rpc` waits for it, so a promise that never settles
 * acts as a silent server.
 */
function draftsWith(answer: unknown, isCurrent = vi.fn(() => true)) {
  const rpc = vi.fn(async () => answer);
  const context = { client: { rpc }, userId: 'me', expectedAccountScope: scope } as unknown as UserScopedDataContext;
  const sessions = { isAccountScopeCurrent: isCurrent };
  return { rpc, drafts: createMarkupAiDrafts({ getContext: async () => context, sessions, sessionId: 'session' }) };
}

test('lists only valid rows', async () => {
  const row = { id: DRAFT, title: 'Concept', clientName: 'Sketcher', pageCount: 3, createdAt: 'now', busy: true };
  const { drafts, rpc } = draftsWith({
    data: {
      success: true,
      drafts: [
        row,
        { id: DRAFT, title: 'x'.repeat(250), pageCount: 'many', documentId: 'drawing_1', afterPageId: 'first' },
        { ...row, id: DRAFT.toUpperCase() },
        { ...row, documentId: 'damaged' },
      ],
    },
  });
  // Two of the four rows remain. The upper-case id does not fit the lower-case pattern, and the
  // target `damaged` lacks the `drawing_` prefix. In the second row the title is cut from 250 to
  // 200 characters, `many` becomes 0 pages, and `first` is dropped because it is not a page id.
  expect(await drafts.list({ expectedAccountUserId: 'me', boardId: ' board_1 ' })).toEqual({
    ok: true,
    drafts: [
      { ...row, documentId: null, afterPageId: null },
      {
        id: DRAFT,
        title: 'x'.repeat(200),
        clientName: 'AI',
        pageCount: 0,
        createdAt: null,
        busy: false,
        documentId: 'drawing_1',
        afterPageId: null,
      },
    ],
  });
  const sent = { p_board_id: 'board_1', p_session_id: 'session' };
  expect(rpc).toHaveBeenCalledWith('rpc_markup_ai_drafts_list_v2', sent);
});

// Each payload overrides fields of a valid claim. An empty error code gives the claim's own
// fallback, whereas a missing one gives the general server error.
test.each([
  ['a malformed id', { draftId: 'x' }, {}, 'invalid_request'],
  ['no account', { expectedAccountUserId: ' ' }, {}, 'drawing_document_account_changed'],
  ['another account', { expectedAccountUserId: 'you' }, {}, 'drawing_document_account_changed'],
  ['a refusal', {}, { data: { success: false, error: 'markup_ai_draft_busy' } }, 'markup_ai_draft_busy'],
  ['a refusal without a code', {}, { data: { success: false } }, 'markup_server_unavailable'],
  ['a refusal with an empty code', {}, { data: { error: '' } }, 'markup_ai_draft_claim_failed'],
  ['a broken connection', {}, { error: { message: 'fetch failed' } }, 'network_unavailable'],
  ['a damaged target', {}, { data: { success: true, documentId: 5 } }, 'invalid_request'],
])('refuses a claim with %s', async (_name, payload, answer, error) => {
  const { drafts } = draftsWith(answer);
  expect(await drafts.claim({ expectedAccountUserId: 'me', draftId: DRAFT, ...payload })).toEqual({ ok: false, error });
});

test('accepts an answer only before the deadline and for the account that sent the request', async () => {
  // The check before the call passes and the next one fails, so even a successful answer is
  // refused.
  const isCurrent = vi.fn().mockReturnValueOnce(true).mockReturnValue(false);
  const { drafts } = draftsWith({ data: { success: true } }, isCurrent);
  const payload = { expectedAccountUserId: 'me', draftId: DRAFT };
  expect(await drafts.discard(payload)).toEqual({ ok: false, error: 'drawing_document_account_changed' });

  // The timers must be faked before the call starts, or its deadline would run on the real clock.
  vi.useFakeTimers();
  const slow = draftsWith(new Promise(() => {})).drafts.discard(payload);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await slow).toEqual({ ok: false, error: 'markup_server_timeout' });
});
