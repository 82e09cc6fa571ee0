/*
 * Tests the review store, the read marks, the live pointers and the time labels against fakes held
 * in memory. `openReview` creates a review whose calls to the main process are answered from a
 * table and recorded in `calls`, while the mutable `server` object stands behind the standard
 * answers. A test typically changes `server`, sends an event with `tell` or moves the clock, and
 * then reads `review.store`. Tests that steer time must switch to fake timers before they create
 * the review, because it starts loading on its own.
 */
import type { TFunction } from 'i18next';
import { afterEach, expect, it, vi } from 'vitest';
import type { BoardLiveReviewEvent, LiveReviewUpdate } from '../../../shared/channels/boardLiveReview.ts';
import type { BoardReviewChangedEvent, BoardReviewThread } from '../../../shared/channels/boardReview.ts';
import type { InvokeMain, OnMainEvent } from '../../bridge/index.ts';
import { createBoardReview } from './boardReview.ts';
import { applyLiveReviewEvent, createLiveReview, NOBODY } from './liveReview.ts';
import { reviewTimeLabel } from './reviewTimeLabel.ts';
import { createSeenThreads } from './seenThreads.ts';

// Without this, a test would inherit the stopped clock of the one before it.
afterEach(() => vi.useRealTimers());

/**
 * Short dates are enough, because `createSeenThreads` compares `createdAt` as text.
 */
const said = (authorUserId: string, createdAt: string) => ({ authorUserId, createdAt, isDeleted: false });
/**
 * Every thread gets the id `t1`, so a later one stands for a newer state of the same thread and
 * not for a second thread.
 */
const threadOf = (stateVersion: number, comments: object[]) =>
  ({ id: 't1', status: 'open', stateVersion, comments }) as unknown as BoardReviewThread;

/** A review whose main process answers from a table. */
function openReview(answers: Record<string, (input: Record<string, unknown>) => object>) {
  const calls: [string, Record<string, unknown>][] = [];
  // The standard answers read this object at each call, so replacing `server.thread` changes what
  // the next snapshot contains.
  const server = { thread: threadOf(1, [said('other', '2026-01-01')]), isReachable: true };
  // The subscribe answer echoes its input, so it carries back the ids that the review sent.
  const standard: typeof answers = {
    'board-review:subscribe': (input) => ({ success: server.isReachable, status: 'subscribed', ...input }),
    'board-review:get-snapshot': () => ({ success: server.isReachable, status: 'ok', threads: [server.thread] }),
  };
  // Does nothing until the review registers its listener through `onEvent`.
  let tell: (event: Partial<BoardReviewChangedEvent>) => void = () => {};
  const kept = new Map<string, string>();
  const storage = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
  };
  const place = { userId: 'me', boardId: 'b' };
  const review = createBoardReview({
    ...place,
    invoke: (async (name: string, input: Record<string, unknown>) => {
      // Recorded before the answer exists, so requests that are slow or refused count, too.
      calls.push([name, input]);
      // An answer of the test wins over the standard one for the same channel.
      return (answers[name] ?? standard[name])?.(input);
    }) as unknown as InvokeMain,
    onEvent: ((_name: string, listener: (event: object, payload: object) => void) => {
      // Uses the id of the latest subscription, so events still belong to the review after it has
      // subscribed again. Fields given by the test come last and win.
      tell = (event) =>
        listener({}, { boardId: 'b', subscriptionId: lastOf('board-review:subscribe').subscriptionId, ...event });
      return () => {};
    }) as unknown as OnMainEvent,
    seen: createSeenThreads(place, storage),
  });
  // Gives an empty object if the channel was never called, so reading a field yields undefined
  // instead of throwing.
  const lastOf = (name: string) => calls.findLast(([called]) => called === name)?.[1] ?? {};
  const countOf = (name: string) => calls.filter(([called]) => called === name).length;
  // The wrapper looks up `tell` when it is called. Returning the variable itself would fix
  // whichever function it holds at this moment.
  return { review, server, calls, lastOf, countOf, tell: (event: Partial<BoardReviewChangedEvent>) => tell(event) };
}

it('a comment on an outdated thread is sent again with the same id and the newest version', async () => {
  const versions: unknown[] = [];
  const { review, server, calls } = openReview({
    'board-review:add-comment': ({ expectedStateVersion }) => {
      // The first attempt carries version 1 and is told that 7 is current. The second carries 7
      // and creates the comment, which makes the version 8.
      versions.push(expectedStateVersion);
      const isNewest = expectedStateVersion === 7;
      return { success: true, status: isNewest ? 'created' : 'stale', stateVersion: isNewest ? 8 : 7 };
    },
    'board-review:set-resolution': () => ({ success: true, status: 'stale', stateVersion: 7 }),
  });
  const comment = { ids: { threadId: 'x', commentId: 'c1' }, body: 'Oak', mediaAssetIds: [] };
  expect(await review.answer(server.thread, null, comment)).toBeNull();
  expect(versions).toEqual([1, 7]);
  // Both attempts must carry `c1`, so that the retry is the same comment and not a second one.
  const sent = calls.filter(([name]) => name === 'board-review:add-comment').map(([, input]) => input.commentId);
  expect(sent).toEqual(['c1', 'c1']);
  // Resolving is not retried, because the user has not seen the latest comments.
  expect(await review.resolve(server.thread, true)).toBe('moved-on');
});

it.each([
  ['arrived', null],
  ['is missing', 'failed'],
])('after a lost answer, reports whether the comment %s', async (_case, failure) => {
  const { review, server } = openReview({
    'board-review:add-comment': () => {
      // The comment is stored although the answer reports a failure. The review can find this out
      // only by looking for `c1` in a new snapshot. In the other case the thread stays at version
      // 1 without it.
      if (failure === null) server.thread = threadOf(2, [{ id: 'c1', ...said('me', '2026-01-02') }]);
      return { success: false, error: 'unknown' };
    },
  });
  const comment = { ids: { threadId: 't1', commentId: 'c1' }, body: 'Oak', mediaAssetIds: [] };
  expect(await review.answer(server.thread, null, comment)).toBe(failure);
});

it.each([
  ['after an own reply', 'me', null],
  ['but not if a colleague has replied, too', 'other', 'moved-on'],
])('resolves a thread %s', async (_case, author, failure) => {
  const { review, server } = openReview({
    'board-review:set-resolution': ({ expectedStateVersion }) => ({
      success: true,
      status: expectedStateVersion === 2 ? 'resolved' : 'stale',
    }),
  });
  // The user still looks at version 1 while the server moves on to version 2.
  const seenThread = server.thread;
  server.thread = threadOf(2, [...seenThread.comments, said(author, '2026-01-02')]);
  // The store has to be ahead of the thread that the user sees before resolving is tried.
  await vi.waitFor(() => expect(review.store.getState().threads).toEqual([server.thread]));
  // Only version 2 is accepted here. After an own reply the review may send 2 instead of 1, but
  // after a colleague's reply it must not, or the thread would be resolved with an unread comment.
  expect(await review.resolve(seenThread, true)).toBe(failure);
});

it('tells a removed member why commenting fails, and not that the project is still being saved', async () => {
  vi.useFakeTimers();
  // The same status means two things: `absent` if the board was never loaded, and `lost` if it was
  // loaded before.
  let status = 'board_not_found';
  const { review, server } = openReview({
    'board-review:get-snapshot': () => ({ success: true, status, threads: [] }),
    'board-review:set-resolution': () => ({ success: true, status }),
  });
  // Advancing by zero lets the pending promises and timers without delay finish.
  await vi.advanceTimersByTimeAsync(0);
  expect(review.store.getState().status).toBe('absent');
  status = 'ok';
  review.retry();
  await vi.advanceTimersByTimeAsync(0);
  status = 'board_not_found';
  expect(await review.resolve(server.thread, true)).toBe('lost');
  expect(review.store.getState().status).toBe('lost');
});

it('shows replies to the user as new although their threads were resolved, but not those from before', () => {
  const kept = new Map<string, string>();
  const storage = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
  };
  const seen = createSeenThreads({ userId: 'me', boardId: 'b' }, storage);
  // The id is replaced, because `threadOf` would give all three threads the same one.
  const resolved = (id: string, ...comments: object[]) => ({
    ...threadOf(1, comments),
    id,
    status: 'resolved' as const,
  });
  const before = resolved('before', said('me', '2026-01-01'), said('other', '2026-01-02'));
  // The first call with threads stores the latest foreign comment, 2026-01-02, as the starting
  // point. It must come before the other threads appear, or their comments would count as known.
  expect([...seen.unreadIn([before])]).toEqual([]);
  const answered = resolved('answered', said('me', '2026-01-03'), said('other', '2026-01-04'));
  // Has the same times as `answered`, but no comment by the user, so it stays out although it is
  // newer than the starting point.
  const foreign = resolved('foreign', said('jun', '2026-01-03'), said('other', '2026-01-04'));
  expect([...seen.unreadIn([before, answered, foreign])]).toEqual(['answered']);
  seen.note(answered);
  expect([...seen.unreadIn([before, answered, foreign])]).toEqual([]);
});

it('comments of others are unread until the thread is opened, also after an outage', async () => {
  vi.useFakeTimers();
  const { review, server, countOf, tell } = openReview({});
  const unread = () => [...review.store.getState().unread];
  await vi.advanceTimersByTimeAsync(0);
  expect(unread()).toEqual(['t1']);
  review.markRead(server.thread);
  expect(unread()).toEqual([]);

  // The latest comment by somebody else is still the one from 2026-01-01, which was marked as
  // read.
  server.thread = threadOf(2, [said('other', '2026-01-01'), said('me', '2026-01-02')]);
  tell({ reason: 'changed' });
  await vi.advanceTimersByTimeAsync(0);
  expect(unread(), 'the own words').toEqual([]);

  server.isReachable = false;
  tell({ reason: 'resubscribe_required' });
  await vi.advanceTimersByTimeAsync(3_000);
  // During the outage the last loaded threads stay visible, and the status remains `ready`.
  expect(review.store.getState()).toMatchObject({ status: 'ready', threads: [{ stateVersion: 2 }] });
  server.isReachable = true;
  // No event announces this comment, so the review has to find it by itself after it has joined
  // again.
  server.thread = threadOf(3, [said('other', '2026-01-03')]);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(unread()).toEqual(['t1']);
  const joined = countOf('board-review:subscribe');
  // Ten quiet minutes must not cause another subscription.
  await vi.advanceTimersByTimeAsync(600_000);
  expect(countOf('board-review:subscribe'), 'once it holds, it is left alone').toBe(joined);
});

it('shows each answer of a slow server, but never an older one after a newer one', async () => {
  vi.useFakeTimers();
  // Refreshes follow at 3, 6 and 9 seconds. If each asks at once, the answers arrive at 4, 7, 15
  // and 10 seconds, so the third comes after the fourth.
  const delays = [4_000, 4_000, 9_000, 1_000];
  let sent = 0;
  const { review } = openReview({
    'board-review:get-snapshot': () => {
      // The version is the number of the request, which shows whose answer is on display.
      const threads = [threadOf(++sent, [])];
      const answer = { success: true, status: 'ok', threads };
      return new Promise((resolve) => setTimeout(resolve, delays[sent - 1], answer));
    },
  });
  const versions: unknown[] = [];
  for (let second = 0; second < 15; second += 3) {
    await vi.advanceTimersByTimeAsync(3_000);
    versions.push(review.store.getState().threads[0]?.stateVersion);
    if (second < 9) review.refresh();
  }
  // Read at 3, 6, 9, 12 and 15 seconds. Version 3 never appears, because 4 was already shown.
  expect(versions).toEqual([undefined, 1, 2, 4, 4]);
});

it('loads the comments that are missing in an opened thread', async () => {
  const { review, server, lastOf } = openReview({});
  // The thread holds one comment, so a count of 1 means complete and a count of 2 means that one
  // is missing.
  const thread = { ...server.thread, commentCount: 1 };
  review.loadComments(thread);
  expect(lastOf('board-review:get-snapshot').threadId).toBeUndefined();
  review.loadComments({ ...thread, commentCount: 2 });
  expect(lastOf('board-review:get-snapshot').threadId).toBe('t1');
});

it('reads once for many changes at once, and still shows the last one', async () => {
  vi.useFakeTimers();
  const { review, server, countOf, tell } = openReview({});
  await vi.advanceTimersByTimeAsync(0);
  // The loop never waits, so all 49 changes arrive before any answer to them can.
  for (let version = 2; version <= 50; version += 1) {
    server.thread = threadOf(version, []);
    tell({ reason: 'changed' });
  }
  await vi.advanceTimersByTimeAsync(2_000);
  expect(review.store.getState().threads[0]?.stateVersion).toBe(50);
  expect(countOf('board-review:get-snapshot')).toBeLessThan(5);
});

it('pointer events are applied in order, and pointers disappear with their participants', () => {
  const subscription = { boardId: 'b', subscriptionId: 's' };
  const event = (sequence: number, news: LiveReviewUpdate | { type: 'later' }, more: object = {}) =>
    ({ ...subscription, sequence, ...news, ...more }) as BoardLiveReviewEvent;
  const cursor = (x: number, visible = true): LiveReviewUpdate => ({
    type: 'cursor',
    actorSessionId: 'p',
    remoteSequence: 1,
    x,
    y: 0,
    visible,
  });
  // Applies the events one after the other, starting from `NOBODY`, and returns the x positions of
  // the pointers that remain.
  const placesAfter = (...events: (BoardLiveReviewEvent | null)[]) => {
    const { cursors } = events.reduce((state, next) => applyLiveReviewEvent(state, next, subscription, 5), NOBODY);
    return Object.values(cursors).map(({ x }) => x);
  };
  // A repeated sequence number is dropped, and null changes nothing.
  expect(placesAfter(event(7, cursor(1)), event(7, cursor(2)), null)).toEqual([1]);
  // An event of an unknown type must not advance the sequence, or the pointer with number 8 would
  // be dropped after 9.
  expect(placesAfter(event(9, { type: 'later' }), event(8, cursor(3)))).toEqual([3]);
  // The higher number doesn't help an event that belongs to another subscription.
  expect(placesAfter(event(1, cursor(1)), event(2, cursor(2), { subscriptionId: 'old' }))).toEqual([1]);
  expect(placesAfter(event(1, cursor(1)), event(2, cursor(1, false)))).toEqual([]);
  expect(placesAfter(event(1, cursor(1)), event(2, { type: 'presence', participants: [] }))).toEqual([]);
});

it.each([
  [30, 'time.justNow'],
  [59 * 60, 'time.minutes 59'],
  [25 * 3_600, 'time.yesterday'],
  [49 * 3_600, '1/8/26'],
  [Number.NaN, '—'],
])('describes a time %s seconds ago', (seconds, expected) => {
  const now = Date.parse('2026-01-10T12:00:00Z');
  // Returns the shortened key and the count, so the expected values don't depend on a translation.
  const t = ((key: string, { count = '' } = {}) =>
    `${key.replace('project.review.', '')} ${count}`.trim()) as unknown as TFunction<'tools'>;
  // `toISOString` throws for an invalid date, so the last case passes an empty text instead.
  const time = Number.isNaN(seconds) ? '' : new Date(now - seconds * 1_000).toISOString();
  expect(reviewTimeLabel(time, { now, t, language: 'en' })).toBe(expected);
});

it('sends the position of a resting pointer to new participants', async () => {
  vi.useFakeTimers();
  let hear: (event: object, payload: object) => void = () => {};
  const sent: unknown[] = [];
  const joined = Promise.withResolvers<void>();
  const live = createLiveReview({
    userId: 'me',
    boardId: 'b',
    sessionId: 's',
    invoke: (async (_name: string, input: object) => {
      // Holds back the answer to joining until the test resolves `joined`.
      await joined.promise;
      return { success: true, status: 'subscribed', accessRole: 'owner', ...input };
    }) as unknown as InvokeMain,
    onEvent: ((_name: string, listener: typeof hear) => {
      hear = listener;
      return () => {};
    }) as unknown as OnMainEvent,
    send: (_name, ...payload) => void sent.push(payload[0]),
  });
  live.point({ x: 1, y: 2 });
  await vi.advanceTimersByTimeAsync(1_000);
  expect(sent, 'nobody hears it yet').toEqual([]);
  joined.resolve();
  await vi.advanceTimersByTimeAsync(1_000);
  const participants = [{ sessionId: 'p' }];
  hear({}, { boardId: 'b', subscriptionId: 's', sequence: 1, type: 'presence', participants });
  await vi.advanceTimersByTimeAsync(1_000);
  const told = expect.objectContaining({ x: 1, y: 2, visible: true });
  // The pointer was set once, yet its position is sent twice, so that a participant who arrives
  // later sees it, too.
  expect(sent).toEqual([told, told]);

  hear({}, { boardId: 'b', subscriptionId: 's', sequence: 2, type: 'status', status: 'resubscribe_required' });
  await vi.advanceTimersByTimeAsync(20_000);
  const toldAgain = expect.objectContaining({ subscriptionId: 's', x: 1, y: 2 });
  // The slice skips the two earlier messages. Exactly one more may follow after joining again.
  expect(sent.slice(2), 'sent under the same id after joining again').toEqual([toldAgain]);
});
