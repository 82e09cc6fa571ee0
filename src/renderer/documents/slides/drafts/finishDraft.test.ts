/*
 * Checks how finishing a draft is retried, and how the slides made from drafts are remembered. The
 * retry test passes in its own request and pause functions, so it can record the waiting times
 * without really waiting. The memory test uses a map instead of the browser's storage, and each
 * test starts with an empty one.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { finishSlideDraftWithRetry, readDraftDocumentMemory, rememberDraftDocument } from './finishDraft.ts';

const finished = { draftId: 'draft', documentId: 'drawing_1', expectedAccountUserId: 'user' };

// Each row lists the errors of successive requests, the outcome and the pauses. Three timeouts
// give only two pauses, because the last attempt fails without waiting.
test.each([
  [['markup_server_timeout'], 'done', [1_000]],
  [['markup_ai_draft_not_claimed'], 'taken', []],
  [['drawing_document_account_changed'], 'failed', []],
  [['markup_server_timeout', 'markup_server_timeout', 'markup_server_timeout'], 'failed', [1_000, 2_000]],
])('with the errors %j, finishing a draft returns "%s"', async (failures, outcome, waits) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const left = [...failures];
  const ask = vi.fn(async () => {
    const code = left.shift();
    if (code) throw codedError(code);
    return {};
  });
  const waited: number[] = [];
  const sleep = async (ms: number) => void waited.push(ms);
  expect(await finishSlideDraftWithRetry(ask as never, finished, sleep)).toBe(outcome);
  expect(waited).toEqual(waits);
});

beforeEach(() => {
  const entries = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => entries.get(key) ?? null,
    setItem: (key: string, value: string) => entries.set(key, value),
  });
});

test('remembers the slides of a draft until the server has deleted the draft', () => {
  rememberDraftDocument('a', { userId: 'user', documentId: 'drawing_1' });
  // This id doesn't match the pattern for slides, so reading drops the entry.
  rememberDraftDocument('b', { userId: 'user', documentId: '../elsewhere' });
  expect(readDraftDocumentMemory()).toEqual({ a: { userId: 'user', documentId: 'drawing_1' } });
  rememberDraftDocument('a', null);
  expect(readDraftDocumentMemory()).toEqual({});
});
