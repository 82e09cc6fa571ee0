/*
 * Checks the board review repository against a client that returns prepared answers, and the live
 * review against a fake realtime channel, so no server is needed. The fixtures hold valid data,
 * and most cases spread one of them and change just the part they test. In the repository tests,
 * ask returns the pending result together with the recorded calls, so a test can look at what came
 * back or at what was sent. The live tests go through join, which keeps the clock, the role and
 * the channel's listeners where a test can change or trigger them between two steps.
 */
import type { SupabaseClient } from '@supabase/supabase-js';
import { describe, expect, it, vi } from 'vitest';
import type { Page } from '../../../../desktop/contract.ts';
import type { BoardReviewSnapshot } from '../../../../shared/channels/boardReview.ts';
import type { AuthSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { clientAnswering, createTestSessions, refusal } from '../testClient.ts';
import {
  addBoardReviewComment,
  createBoardReviewThread,
  deleteBoardReviewThread,
  getBoardReviewSnapshot,
  setBoardReviewThreadResolution,
} from './boardReviewRepository.ts';
import { createLiveReview } from './liveReview.ts';
import { participantsIn, readCursorMessage } from './liveReviewRules.ts';

/**
 * Padding to twelve places gives id(1) the ending 000000000001, so ids sort as text in the order
 * of their numbers. The test of the participant limit depends on that.
 */
const id = (digit: string | number) => `3f2c8a52-8d5e-4b1a-9c3d-${String(digit).padStart(12, '0')}`;
const [ME, THREAD, COMMENT, OTHER] = [id(1), id(2), id(3), id(4)];
/**
 * An offset of -01:30 means UTC is 90 minutes ahead: 23:30 on 31 January becomes 01:00 on 1
 * February. The microseconds .123456 are cut to .123, which gives READ_TIME. The example crosses a
 * day and a month on purpose, so a reader that ignores the offset fails.
 */
const TIME = '2026-01-31 23:30:00.123456-01:30';
const READ_TIME = '2026-02-01T01:00:00.123Z';

/**
 * The upper-case author id and the name with outer, repeated and non-breaking spaces are valid
 * input that must be normalized: the first test expects ME in lower case and 'Mina Kim'.
 */
const comment = {
  id: COMMENT,
  parentCommentId: null,
  authorUserId: ME.toUpperCase(),
  authorDisplayName: ' Mina \u00a0 Kim ',
  body: 'Oak?',
  isDeleted: false,
  createdAt: TIME,
  updatedAt: TIME,
};
const thread = {
  id: THREAD,
  boardId: 'b',
  anchorKind: 'board',
  anchorX: 10_000_000,
  anchorY: 0,
  anchorNodeId: null,
  status: 'open',
  stateVersion: 1,
  createdBy: null,
  resolvedBy: null,
  resolvedAt: null,
  createdAt: TIME,
  updatedAt: TIME,
  comments: [comment],
};
/**
 * The row has no truncation mark and its comment no list of images. The first test expects these
 * to be read as false and as an empty list, not as errors.
 */
const row = {
  status: 'ok',
  board_id: 'b',
  access_role: 'reviewer',
  can_write: true,
  can_moderate: false,
  threads: [thread],
};

/**
 * Keyed by name, so that the tables below can choose an operation with a text.
 */
const operations = {
  getBoardReviewSnapshot,
  createBoardReviewThread,
  addBoardReviewComment,
  setBoardReviewThreadResolution,
  deleteBoardReviewThread,
};

/**
 * Returns the promise without awaiting it, because some tests expect it to reject. The input is
 * spread last, so a case can also replace the board id.
 */
function ask(operation: keyof typeof operations, answer: unknown, input: object = {}) {
  const { client, calls } = clientAnswering(() => answer as object[]);
  return { told: operations[operation](client, ME, { boardId: 'b', ...input }), calls };
}

describe('a snapshot', () => {
  it('is read with normalized times and names', async () => {
    expect(await ask('getBoardReviewSnapshot', [row]).told).toMatchObject({
      status: 'ok',
      canWrite: true,
      truncated: false,
      threads: [
        {
          anchor: { kind: 'board', x: 10_000_000, y: 0, nodeId: null },
          createdAt: READ_TIME,
          comments: [{ authorUserId: ME, authorDisplayName: 'Mina Kim', mediaAssetIds: [] }],
        },
      ],
    });
    // Without the two capability columns, the rights follow from the role, and an owner gets both.
    // A column that is present but null is different: the table below expects an error for it.
    const { can_write: _write, can_moderate: _moderate, ...older } = { ...row, access_role: 'owner' };
    expect(await ask('getBoardReviewSnapshot', [older]).told).toMatchObject({ canWrite: true, canModerate: true });
  });

  // The comments replace those of the valid thread, so the row stays valid apart from them.
  const saying = (...comments: object[]) => ({ ...row, threads: [{ ...thread, comments }] });
  const replyTo = (parentCommentId: string, more: object = {}) => ({ ...comment, id: OTHER, parentCommentId, ...more });
  // These faults put the whole answer in doubt, so nothing of it is used. The last case also shows
  // that the text of a server error is replaced by a fixed code.
  it.each([
    ['two rows', [row, row], 'board_review_rpc_receipt_invalid'],
    ['an unknown status', [{ ...row, status: 'maybe' }], 'board_review_rpc_receipt_invalid'],
    ['another board', [{ ...row, board_id: 'c' }], 'board_review_rpc_receipt_invalid'],
    ['a missing board with a role', [{ ...row, status: 'board_not_found' }], 'board_review_rpc_receipt_invalid'],
    ['a null capability', [{ ...row, can_write: null }], 'board_review_capability_invalid'],
    ['a duplicated comment', [saying(comment, comment)], 'board_review_snapshot_duplicate'],
    ['a reply to itself', [saying(replyTo(OTHER))], 'board_review_snapshot_invalid'],
    ['the server’s own words', refusal('relation "x" does not exist'), 'board_review_remote_request_failed'],
  ])('with %s is rejected as a whole', async (_what, answer, code) => {
    await expect(ask('getBoardReviewSnapshot', answer).told).rejects.toMatchObject({ code });
  });

  // Here a single bad entry is dropped and the rest stays readable. The numbers are the threads
  // and comments that remain, counting the valid thread: 2 and 1 mean that the other thread
  // survived but lost its comment. The last case is the counterpart, since a reply whose parent is
  // missing is kept and gives 2 and 2. 2026 has no 29 February, which makes that date invalid.
  it.each<[string, object, number, number]>([
    ['a thread without its position', { ...thread, anchorX: null }, 1, 1],
    ['a thread with an invalid date', { ...thread, createdAt: '2026-02-29T00:00:00Z' }, 1, 1],
    ['an open thread that somebody resolved', { ...thread, resolvedBy: ME }, 1, 1],
    ['a reply to no comment id', { ...thread, id: OTHER, comments: [replyTo('x')] }, 2, 1],
    ['an author without a user id', { ...thread, id: OTHER, comments: [{ ...comment, authorUserId: 'x' }] }, 2, 1],
    ['a deleted comment with a text', { ...thread, id: OTHER, comments: [{ ...comment, isDeleted: true }] }, 2, 1],
    ['no comment whose parent is missing', { ...thread, id: OTHER, comments: [replyTo(id(9))] }, 2, 2],
  ])('leaves out %s', async (_what, other, threads, comments) => {
    // The faulty thread comes first, so reading must go on after it to reach the valid one.
    const snapshot = await ask('getBoardReviewSnapshot', [{ ...row, threads: [other, thread] }]).told;
    const read = snapshot as unknown as BoardReviewSnapshot;
    expect([read.threads.length, read.threads.flatMap((one) => one.comments).length]).toEqual([threads, comments]);
  });
});

const created = {
  status: 'created',
  board_id: 'b',
  thread_id: THREAD,
  comment_id: COMMENT,
  thread_status: 'open',
  state_version: 1,
  created_at: TIME,
  updated_at: TIME,
};
/**
 * Version 4 is one above the version 3 that seen expects, as after one successful change.
 */
const changed = { board_id: 'b', thread_id: THREAD, thread_status: 'open', state_version: 4, updated_at: TIME };
const said = { threadId: THREAD, commentId: COMMENT, body: 'Oak?' };
const onBoard = { ...said, anchor: { kind: 'board', x: 1, y: 2 } };
const seen = { threadId: THREAD, expectedStateVersion: 3 };

// A text as the last value is the expected error code, an object is a part of the expected result.
// Several answers are well formed but contradict the request and must be refused: stale with
// version 3, which is the very version that was expected; reopened after asking to resolve; and
// resolved by OTHER although ME asked. The node anchor fails because it has no y.
it.each([
  ['createBoardReviewThread', onBoard, created, { status: 'created', createdAt: READ_TIME }],
  ['createBoardReviewThread', { ...onBoard, body: ' Oak?' }, created, 'board_review_body_invalid'],
  [
    'createBoardReviewThread',
    { ...onBoard, anchor: { kind: 'node', nodeId: 'n', x: 0 } },
    created,
    'board_review_anchor_invalid',
  ],
  [
    'addBoardReviewComment',
    { ...said, ...seen },
    { ...changed, status: 'stale' },
    { status: 'stale', stateVersion: 4 },
  ],
  [
    'addBoardReviewComment',
    { ...said, ...seen },
    { ...changed, status: 'stale', state_version: 3 },
    'board_review_rpc_receipt_invalid',
  ],
  [
    'setBoardReviewThreadResolution',
    { ...seen, resolved: false },
    { ...changed, status: 'reopened' },
    { threadStatus: 'open' },
  ],
  [
    'setBoardReviewThreadResolution',
    { ...seen, resolved: true },
    { ...changed, status: 'reopened' },
    'board_review_rpc_receipt_invalid',
  ],
  [
    'setBoardReviewThreadResolution',
    { ...seen, resolved: true },
    { ...changed, status: 'resolved', thread_status: 'resolved', resolved_by: OTHER, resolved_at: TIME },
    'board_review_rpc_receipt_invalid',
  ],
  ['setBoardReviewThreadResolution', { ...seen, resolved: 'true' }, changed, 'board_review_resolution_invalid'],
  [
    'deleteBoardReviewThread',
    seen,
    {
      status: 'deleted',
      board_id: 'b',
      thread_id: THREAD,
      state_version: 3,
      deleted_comment_count: 0,
      deleted_at: TIME,
    },
    { status: 'deleted', deletedCommentCount: 0 },
  ],
] as const)('%s, case %#', async (operation, input, answer, expected) => {
  const { told } = ask(operation, [answer], input);
  // The check for a text also narrows the type, which works because the table is declared as
  // const.
  if (typeof expected === 'string') await expect(told).rejects.toMatchObject({ code: expected });
  else expect(await told).toMatchObject(expected);
});

it('sends the board of a position only if it is not the original one, because older servers do not know it', async () => {
  for (const [canvasId, sent] of [
    ['cv1_b', undefined],
    ['cv_garden00', 'cv_garden00'],
  ]) {
    const { told, calls } = ask('createBoardReviewThread', [created], { ...onBoard, canvasId });
    await told;
    // The match is undefined if the recorded calls hold no text under that key, which is what the
    // original canvas cv1_b of board b must give.
    expect(JSON.stringify(calls).match(/"p_anchor_canvas_id":"(\w+)"/)?.[1]).toBe(sent);
  }
});

it('sends a comment with images to the procedure that also stores the references', async () => {
  const picture = 'a'.repeat(64);
  // The same image is given twice but must be sent once.
  const { told, calls } = ask('createBoardReviewThread', [created], { ...onBoard, mediaAssetIds: [picture, picture] });
  await told;
  expect(calls).toMatchObject([
    { name: 'create_board_review_thread_with_media', body: { p_media_asset_ids: [picture] } },
  ]);
});

describe('a live review', () => {
  const SESSION = id(5);
  const PEER = id(6);
  const input = { expectedUserId: ME, boardId: 'b', subscriptionId: SESSION };

  // The default role applies to undefined only, so join({ role: null }) really means a user
  // without access.
  function join({ role = 'reviewer' as string | null } = {}) {
    const listeners: Record<string, (message: object) => void> = {};
    const [send, time] = [vi.fn(async () => 'ok'), { now: 0 }];
    const server = { role };
    const channel = {
      on(kind: string, { event }: { event: string }, listener: (message: object) => void) {
        // Keeps each listener under its kind and event, such as 'presence sync', so that hear and
        // meet can call it directly.
        listeners[`${kind} ${event}`] = listener;
        return channel;
      },
      // Reports the connection in a later task, so subscribe has to wait for it.
      subscribe: (tell: (status: string) => void) => setTimeout(tell, 0, 'SUBSCRIBED'),
      track: async () => 'ok',
      // Contains the own session too, which must not appear among the participants.
      presenceState: () => ({ [PEER]: [{ sessionId: PEER }], [SESSION]: [{ sessionId: SESSION }] }),
      send,
    };
    const client = {
      // Reads the role at each call, so a test can take access away after joining.
      rpc: async () => ({ data: server.role, error: null }),
      realtime: { setAuth: async () => {} },
      channel: () => channel,
      removeAllChannels: async () => [],
    } as unknown as SupabaseClient;
    const { sessions, held } = createTestSessions(ME);
    const events: Record<string, unknown>[] = [];
    const page = {
      id: 1,
      destroyed: false,
      once: () => () => {},
      send: (_channel: string, event: Record<string, unknown>) => events.push(event),
    } as unknown as Page;
    // The session source never announces a change, so the review has to notice one by itself.
    // Access is checked again after 20 ms of real time, while the rate limits follow the clock
    // that the test sets by hand.
    const review = createLiveReview({
      session: { ...sessions, subscribeSessionChanges: () => () => {} } as unknown as AuthSessionProvider,
      dataClient: () => client,
      openClient: () => client,
      clock: () => time.now,
      revalidateMs: 20,
    });
    const hear = (x: number, sequence: number, more: object = {}) =>
      listeners['broadcast cursor']?.({ payload: { sessionId: PEER, sequence, x, y: 0, ...more } });
    const meet = () => listeners['presence sync']?.({});
    return { review, page, events, hear, meet, time, send, held, server };
  }

  it('shows the pointers of connected users at a limited rate, and always their end', async () => {
    const { review, page, events, hear, meet, time } = join();
    expect(await review.subscribe(input, page)).toMatchObject({ status: 'subscribed', accessRole: 'reviewer' });
    // PEER is not yet known as present, so this position is dropped. It does not use up the rate
    // limit either, because the one after meet is shown at the same time 0.
    hear(1, 1);
    meet();
    hear(2, 2);
    hear(3, 2);
    // 49 ms after the last position shown is still too early, so x = 4 is dropped. The hidden
    // pointer that follows passes despite the limit; otherwise a pointer that left would stay on
    // the screen.
    time.now = 49;
    hear(4, 3);
    hear(5, 4, { visible: false });
    // The numbers 1, 2, 3 count the events sent to the page, not the sender's own numbers, which
    // were 2 and 4 for the two cursors.
    expect(events.map(({ type, x, sequence }) => [sequence, type, x])).toEqual([
      [1, 'presence', undefined],
      [2, 'cursor', 2],
      [3, 'cursor', 5],
    ]);
    expect(events[0]).toMatchObject({ participants: [{ sessionId: PEER }] });
  });

  it('sends twenty pointer positions a second and ignores the others', async () => {
    const { review, page, time, send } = join();
    await review.subscribe(input, page);
    const publish = (x = 1) => review.publish({ ...input, kind: 'cursor', x, y: 0 }, page);
    // The clock stands still, so all 21 positions fall into the same second and the last one is
    // over the limit.
    const answers = await Promise.all(Array.from({ length: 21 }, () => publish()));
    expect(answers.map(({ status }) => status)).toEqual([...Array(20).fill('published'), 'rate_limited']);
    time.now = 1_000;
    // A coordinate out of range is answered with an error in the result; the promise does not
    // reject.
    expect(await publish(1e9)).toMatchObject({ error: 'board_live_review_coordinate_invalid' });
    expect(await publish()).toMatchObject({ status: 'published' });
    expect(send).toHaveBeenLastCalledWith(
      expect.objectContaining({ payload: expect.objectContaining({ sequence: 22 }) }),
    );
  });

  it('ends when the account changes or loses access to the board', async () => {
    const removed = join();
    await removed.review.subscribe(input, removed.page);
    // Nothing tells the review about the lost role, so the repeated check has to find it. The
    // subscription is then already gone, and unsubscribing finds nothing to end.
    removed.server.role = null;
    await vi.waitFor(() =>
      expect(removed.events).toMatchObject([{ status: 'access_revoked', reason: 'access_removed' }]),
    );
    expect(await removed.review.unsubscribe(input, removed.page)).toMatchObject({ status: 'not_subscribed' });

    const switched = join();
    await switched.review.subscribe(input, switched.page);
    // The next message after the account change must end the review and must not reach the page as
    // a presence event.
    switched.held.generation += 1;
    switched.meet();
    expect(switched.events).toMatchObject([{ status: 'resubscribe_required', reason: 'account_changed' }]);
  });

  it('uses the newest request of a window, and never joins without a board', async () => {
    const { review, page } = join();
    // Both requests start before either is awaited, so the second overtakes the first, which must
    // then not become active.
    const first = review.subscribe(input, page);
    const second = review.subscribe({ ...input, subscriptionId: OTHER }, page);
    expect([await first, await second]).toMatchObject([{ status: 'account_mismatch' }, { status: 'subscribed' }]);
    const again = await review.subscribe({ ...input, subscriptionId: OTHER }, page);
    expect(again, 'under the same id').toMatchObject({ status: 'subscribed' });
    const outside = join({ role: null });
    expect(await outside.review.subscribe(input, outside.page)).toMatchObject({
      success: true,
      status: 'board_not_found',
    });
  });

  it('validates the messages of other users, and limits how many entries it reads', () => {
    // The entries run from id(900) down to id(801). Reading stops after 64 of them, at id(837),
    // and sorting then puts that one first. If sorting came before the limit, the first would be
    // id(801).
    const many = Object.fromEntries(
      Array.from({ length: 100 }, (_, index) => [id(900 - index), [{ sessionId: id(900 - index) }]]),
    );
    const found = participantsIn(many, ME);
    expect([found.length, found[0]?.sessionId]).toEqual([64, id(837)]);
    // Unusable entries and the own id are skipped without an error, whereas a bad cursor message
    // throws.
    expect(participantsIn({ a: 'x', b: [{}, { sessionId: 7 }, { sessionId: ME }] }, ME)).toEqual([]);
    expect(() => readCursorMessage({ sessionId: PEER, sequence: 0, x: 0, y: 0 })).toThrow(
      'board_live_review_sequence_invalid',
    );
  });
});
