import { afterEach, expect, test, vi } from 'vitest';
import { areSlidesDeleted } from './slideRows.ts';

afterEach(() => vi.useRealTimers());

test.each([
  ['deleted', { ok: true, documents: [], isComplete: true }, true],
  ['unknown without a connection', { ok: true, documents: [], isComplete: false }, false],
  ['unknown if the list fails', { ok: false, error: 'drawing_document_list_failed' }, false],
])('missing slides are %s', async (_, list, isDeleted) => {
  vi.useFakeTimers();
  const invoke = async (channel: string) => {
    if (channel === 'drawing-document:list-summaries') return list;
    throw new Error('offline');
  };
  vi.stubGlobal('tarvexbrdBridge', { invoke, on: () => () => {}, flags: {} });
  const answer = areSlidesDeleted('slides', [`project ${isDeleted} ${list.ok}`], new AbortController().signal);
  await vi.advanceTimersByTimeAsync(120_000);
  expect(await answer).toBe(isDeleted);
});
