/*
 * Checks which requests the client refuses before sending, what it sends, and which answers and
 * error details reach the caller. The helper builds a client with a replaced server call and an
 * account that stays current. It collects the sent bodies and returns the given answer, or throws
 * it if it is an error. Tests await the result first and then look at what was sent.
 */
import { expect, it } from 'vitest';
import { codedError } from '../../../shared/errors/codedError.ts';
import { createImageDocServerClient } from './imageDocServerClient.ts';

/**
 * A complete request that passes all checks. The cases below change a field of it to cause exactly
 * one refusal.
 */
const save = {
  operation: 'save',
  docId: 'd',
  baseSaveId: 's1',
  saveId: 's2',
  doc: {},
  preview: {},
  expectedUserId: 'u',
};

function ask(payload: object, answer: unknown = { success: true, operation: 'save', result: {} }) {
  const sent: unknown[] = [];
  const client = createImageDocServerClient({
    captureAccountScope: () => ({ userId: 'u', generation: 1 }) as never,
    isAccountScopeCurrent: () => true,
    requestJson: async (_path, { body, refreshOnAuthFailure }) => {
      // Stores the refresh option next to the fields of the body, so one comparison covers both.
      sent.push({ ...(body as object), refreshOnAuthFailure });
      if (answer instanceof Error) throw answer;
      return answer;
    },
  });
  return { result: client.request(payload), sent };
}

it.each<[string, object]>([
  ['an unknown operation', { ...save, operation: 'delete' }],
  ['another user', { ...save, userId: 'u2' }],
  ['a missing field', { ...save, baseSaveId: null }],
  ['no account', { ...save, expectedUserId: '' }],
  ['no board', { ...save, boardId: null }],
  ['access without a board', { operation: 'access', expectedUserId: 'u' }],
])('sends no request with %s', async (_case, payload) => {
  const { result, sent } = ask(payload);
  // The status is null because the refusal comes from the client itself, not from an answer of the
  // server.
  await expect(result).rejects.toMatchObject({ code: 'image_doc_request_invalid', status: null });
  expect(sent).toEqual([]);
});

it('checks access without a forced refresh of the session', async () => {
  const answer = { success: true, operation: 'access', result: { access: 'read' } };
  const { result, sent } = ask({ operation: 'access', boardId: 'teamboard_1', expectedUserId: 'u' }, answer);
  expect(await result).toEqual({ access: 'read' });
  // The expected user is missing here: it is compared on this side and not sent.
  expect(sent).toEqual([{ operation: 'access', boardId: 'teamboard_1', refreshOnAuthFailure: false }]);
});

/**
 * There are 70 different ids of 64 hexadecimal digits, 6 more than the client passes on, so the
 * list must be cut.
 */
const ids = Array.from({ length: 70 }, (_, index) => index.toString(16).padStart(64, '0'));
// Covers an extra field that is removed, a revision below 1, a save id of 65 characters where 64
// are allowed, a list that is too long, one without a valid id, and details that don't belong to
// the code.
it.each([
  ['image_doc_save_conflict', { revision: 3, saveId: 's9', other: 1 }, { revision: 3, saveId: 's9' }],
  ['image_doc_save_conflict', { revision: 0, saveId: 's9' }, null],
  ['image_doc_save_conflict', { revision: 3, saveId: 's'.repeat(65) }, null],
  ['image_doc_asset_unavailable', { missingAssetIds: ids }, { missingAssetIds: ids.slice(0, 64) }],
  ['image_doc_asset_unavailable', { missingAssetIds: ['x'] }, null],
  ['image_doc_not_found', { revision: 3, saveId: 's9' }, null],
])('passes on the details of "%s" that the page needs: %j', async (code, details, expected) => {
  const { result } = ask(save, codedError(code, { status: 409, details }));
  await expect(result).rejects.toMatchObject({ code, status: 409, details: expected });
});

// The first answer is for another operation than the requested one, and the second has a list
// where a record or null is expected.
it.each([
  { success: true, operation: 'get', result: {} },
  { success: true, operation: 'save', result: [] },
])('rejects the invalid answer %j', async (answer) => {
  await expect(ask(save, answer).result).rejects.toMatchObject({ code: 'image_doc_response_invalid' });
});
