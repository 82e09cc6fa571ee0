/*
 * Runs the three readers of home figures against a scripted client and checks what the caller gets
 * back. Each case supplies a server answer through `contextOf`, lets the real row schemas judge
 * it, and compares the resulting boards or error code. The cases keep two outcomes apart: a bad
 * row is left out quietly, while an answer that breaks a rule for the whole call rejects.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { refusal, type TestAnswer, type TestCall, testParts } from '../testClient.ts';
import {
  readBoardListSummaries,
  readBoardReviewOpenCounts,
  readBoardUpcomingPlanning,
} from './homeDashboardReadRepository.ts';

// The last test sets TZ, which would otherwise stay in force for tests that run after it.
afterEach(() => vi.unstubAllEnvs());

function contextOf(answer: (call: TestCall) => TestAnswer) {
  const { account, calls } = testParts(answer);
  return { ...account.getUserReadContext()!, calls };
}
/**
 * Turns success and failure into one value, so that a table row can expect either a list of boards
 * or an error code.
 */
const outcomeOf = (read: Promise<{ boards: unknown[] }>) =>
  read.then(
    ({ boards }) => boards,
    ({ code }) => code,
  );

/**
 * The count given as text must arrive as the number 3, and 09:00 at +09:00 as midnight UTC.
 */
const review = {
  board_id: 'b1',
  scope: 'team',
  open_count: '3',
  latest_open_at: '2026-01-01T09:00+09:00',
  read_only: true,
};

// 450 ids make batches of 200, 200 and 50. The second call is refused as missing, so the third is
// not sent and the row from the first is dropped.
it('requests 200 boards at a time, and omits a figure that the server does not provide', async () => {
  const boardIds = Array.from({ length: 450 }, (_, index) => `b${index}`);
  const { client, userId, calls } = contextOf(() =>
    calls.length === 2 ? refusal('Could not find read_board_review_open_counts', 'PGRST202') : [review],
  );
  expect(await readBoardReviewOpenCounts(client, userId, { boardIds })).toEqual({ status: 'unavailable', boards: [] });
  expect(calls.map(({ body }) => body?.p_board_ids)).toMatchObject([{ length: 200 }, { length: 200 }]);
});

it.each<[string, TestAnswer, unknown]>([
  ['rows', [review], [{ openCount: 3, latestOpenAt: '2026-01-01T00:00:00.000Z' }]],
  ['a row with an unknown column', [{ ...review, later: 1 }], [{ boardId: 'b1' }]],
  ['an invalid count', [{ ...review, open_count: 0 }], []],
  ['a board that was not asked for', [{ ...review, board_id: 'x' }], 'home_review_open_counts_receipt_invalid'],
  ['another function missing', refusal('no function f()', '42883'), 'home_review_open_counts_request_failed'],
  ['a known refusal', refusal('home_review_open_counts_auth_required'), 'home_review_open_counts_auth_required'],
])('reads open reviews from %s', async (_name, answer, expected) => {
  const { client, userId } = contextOf(() => answer);
  const outcome = await outcomeOf(readBoardReviewOpenCounts(client, userId, { boardIds: ['b1'] }));
  if (typeof expected === 'string') expect(outcome).toBe(expected);
  else expect(outcome).toMatchObject(expected as object[]);
});

/**
 * An empty `end` becomes null, a null title becomes empty text, and the 90 characters of `color`
 * are cut to 80 instead of costing the event its place.
 */
const event = { id: 'e', title: null, start: '2026-03-05', end: '', color: 'c'.repeat(90) };
const task = { id: 't', text: 'Build', start: '2026-03-05T10:00:00Z', end: null, type: 'task', progress: null };
const plan = { board_id: 'b1', calendar_events: [event], gantt_tasks: [task], truncated: false, read_only: false };

it.each<[string, object, unknown]>([
  [
    'loose values',
    {},
    [{ calendarEvents: [{ title: '', end: null, status: '', allDay: false }], ganttTasks: [{ progress: null }] }],
  ],
  ['more than all of a task', { gantt_tasks: [{ ...task, progress: 101 }] }, [{ ganttTasks: [] }]],
  ['a task without progress', { gantt_tasks: [{ ...task, progress: undefined }] }, [{ ganttTasks: [] }]],
  [
    'a time in another format',
    { calendar_events: [{ ...event, start: '2026-03-05 10:00' }, event] },
    [{ calendarEvents: [{ start: '2026-03-05' }] }],
  ],
  ['51 events', { calendar_events: Array(51).fill(event) }, []],
])('reads planned items from a row with %s', async (_name, change, expected) => {
  const { client, userId } = contextOf(() => [{ ...plan, ...change }]);
  // These dates are 30 days apart, which is the longest span that the reader accepts.
  const days = { boardIds: ['b1'], from: '2026-03-01', to: '2026-03-31' };
  const outcome = await outcomeOf(readBoardUpcomingPlanning(client, userId, days));
  if (typeof expected === 'string') expect(outcome).toBe(expected);
  else expect(outcome).toMatchObject(expected as object[]);
});

const summary = {
  board_id: 'b1',
  calendar_count: 1,
  gantt_count: 0,
  page_count: null,
  sheet_count: 2,
  slide_count: 0,
  next_kind: null,
  next_start: null,
};

it('distinguishes figures without permission from empty ones', async () => {
  vi.stubEnv('TZ', 'Asia/Seoul');
  const { client, userId, calls } = contextOf(() => [summary]);
  const input = { boardIds: ['b1'], from: '2026-03-01' };
  expect(await readBoardListSummaries(client, userId, input)).toMatchObject({
    boards: [{ docs: null, sheets: 2, slides: 0, boards: null, officeDocs: null, next: null }],
  });
  // Seoul is nine hours ahead of UTC, so 9 * 60 = 540. `getTimezoneOffset` gives -540 there, and
  // the reader reverses the sign.
  expect(calls[0]?.body?.p_utc_offset_minutes).toBe(540);
  const invalid = readBoardListSummaries(client, userId, { ...input, from: '2026-02-30' });
  await expect(invalid).rejects.toThrow('board_list_summaries_input_invalid');
  // A missing `next_start` is not the same as null: neither form of the summary accepts it, so the
  // row is dropped while the read still succeeds.
  const { next_start: _start, ...partial } = summary;
  const broken = contextOf(() => [partial]);
  expect(await readBoardListSummaries(broken.client, userId, input)).toEqual({ status: 'ok', boards: [] });
});
