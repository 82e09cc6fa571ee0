/*
 * Runs the support client against a mocked `requestJson` and an account that the tests control.
 * The cases follow a call through its stages: the arguments are checked, then the sign-in, then
 * the answer, and errors from the request are translated or passed on. One client serves all
 * tests, so the account and the mock are reset before each one.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { codedError } from '../../shared/errors/codedError.ts';
import type { RequestJson } from '../services/ai/server/paidAiServerClient.ts';
import { createSupportInquiryServerClient } from './supportInquiryServerClient.ts';

const ID = '11111111-1111-4111-8111-111111111111';
const OTHER = '22222222-2222-4222-8222-222222222222';
const at = '2026-01-01T00:00:00.000Z';
const inquiry = { id: ID, category: 'other', status: 'new', subject: 'Hello', createdAt: at, updatedAt: at };
const message = { id: ID, authorKind: 'user', body: 'Text', createdAt: at };

/**
 * `accountProvider` reads both variables at each call, so a test can change the account even while
 * a request is running.
 */
let userId: string | null;
let isCurrent: boolean;
const requestJson = vi.fn<RequestJson>();
const accountProvider = {
  captureAccountScope: () => ({ userId, generation: 1 }),
  isAccountScopeCurrent: () => isCurrent,
};
const client = createSupportInquiryServerClient({ accountProvider, requestJson });

beforeEach(() => {
  userId = ID;
  isCurrent = true;
  requestJson.mockReset();
});

// A `refusal` of null means that the answer must come back unchanged.
it.each([
  ['an inquiry without a version', { success: true, inquiries: [inquiry] }, null],
  ['21 inquiries', { success: true, inquiries: Array(21).fill(inquiry) }, 'support_inquiry_response_invalid'],
  ['an unknown key', { success: true, inquiries: [], more: 1 }, 'support_inquiry_response_invalid'],
  ['version 0', { success: true, inquiries: [{ ...inquiry, version: 0 }] }, 'support_inquiry_response_invalid'],
])('reads a list with %s', async (_case, answer, refusal) => {
  requestJson.mockResolvedValue(answer);
  if (refusal) await expect(client.listInquiries()).rejects.toThrow(refusal);
  else expect(await client.listInquiries()).toEqual(answer);
});

it('rejects a response for another inquiry', async () => {
  // The receipt is well formed but names `OTHER`. It is refused for a message to `ID` and accepted
  // for one to `OTHER`, so only the comparison of the ids decides.
  const receipt = { success: true, replayed: false, inquiry: { id: OTHER, status: 'new', version: 2 }, message };
  requestJson.mockResolvedValue(receipt);
  const sent = { body: 'Text', requestKey: ID };
  await expect(client.addMessage({ ...sent, inquiryId: ID })).rejects.toThrow('support_inquiry_response_invalid');
  expect(await client.addMessage({ ...sent, inquiryId: OTHER })).toEqual(receipt);
});

it('rejects invalid arguments before it checks who is signed in', async () => {
  userId = null;
  const created = { category: 'other', subject: 'a'.repeat(121), body: 'Text', requestKey: ID };
  // Even `{}` is refused for the list, which accepts only `undefined` or `null`.
  for (const refused of [
    client.listInquiries({}),
    client.getInquiry({ inquiryId: ID, expectedUserId: ID }),
    client.createInquiry(created),
  ]) {
    await expect(refused).rejects.toThrow('support_inquiry_client_input_invalid');
  }
  await expect(client.listInquiries()).rejects.toThrow('support_inquiry_auth_required');
  expect(requestJson).not.toHaveBeenCalled();
});

it('passes only the error code to the page', async () => {
  // A numeric status marks an answer from the server. The pattern is anchored to prove that the
  // original sentence is gone from the message.
  const refusal = codedError('support_inquiry_closed', { message: 'The inquiry is closed.', status: 409 });
  requestJson.mockRejectedValueOnce(refusal);
  await expect(client.listInquiries()).rejects.toThrow(/^support_inquiry_closed$/);
  // This status is a text, so the error isn't translated and the same object must arrive.
  const timeout = codedError('paid_ai_server_timeout', { message: 'Timed out.', status: 'timeout' });
  requestJson.mockRejectedValueOnce(timeout);
  await expect(client.listInquiries()).rejects.toBe(timeout);
  // The answer is valid, but the account changes before it arrives, so it must not be returned.
  requestJson.mockImplementationOnce(async () => {
    isCurrent = false;
    return { success: true, inquiries: [] };
  });
  await expect(client.listInquiries()).rejects.toThrow('auth_account_changed');
});
