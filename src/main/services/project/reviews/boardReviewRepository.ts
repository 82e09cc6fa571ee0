/**
 * Reads and changes the review of a board on the server, which also checks the permissions. Nothing is stored locally.
 * An answer that does not match the request is rejected as a whole. Invalid threads and comments are left out.
 */

import type { SupabaseClient } from '@supabase/supabase-js';
import { z } from 'zod';
import { primaryBoardCanvasId } from '../../../../shared/board/rows/boardCanvasIds.ts';
import type {
  BoardReviewSnapshot,
  BoardReviewThread,
  ReviewCommentCreation,
  ReviewCommentDeletion,
  ReviewResolution,
  ReviewThreadCreation,
  ReviewThreadDeletion,
} from '../../../../shared/channels/boardReview.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { isRecord, type LooseRecord } from '../../../../shared/records/looseValues.ts';
import { validEntries } from '../../../../shared/records/validEntries.ts';
import { each, rejectDuplicates, rule } from '../sharing/shareRules.ts';
import { MAX_COMMENTS, MAX_THREADS, readReviewThread, reviewRules as rules } from './reviewRules.ts';

/**
 * `same` ties a field to the value that was requested, and `none` stands for a field that the
 * server must leave empty for that status.
 */
const { none, same, wrongReceipt } = rules;

const ofThread = { boardId: rules.boardId, threadId: rules.threadId };
/**
 * The version of the thread that the caller last saw. The server compares it, so that a change
 * based on an outdated view is answered with `stale`.
 */
const seen = { expectedStateVersion: rules.stateVersion };
const newComment = { body: rules.body, mediaAssetIds: rules.mediaAssetIds };

/**
 * The caller supplies the ids of the thread and its first comment. There is no expected version,
 * because the thread does not exist yet.
 */
const creationInput = z.object({
  ...ofThread,
  commentId: rules.commentId,
  anchor: rules.anchor,
  canvasId: rules.canvasIdOrAbsent,
  ...newComment,
});
/**
 * A null parent makes a comment at the top level of the thread, otherwise it is a reply.
 */
const commentInput = z.object({
  ...ofThread,
  commentId: rules.commentId,
  parentCommentId: rules.commentIdOrNull,
  ...newComment,
  ...seen,
});
const resolutionInput = z.object({
  resolved: rule(z.boolean(), 'board_review_resolution_invalid'),
  ...ofThread,
  ...seen,
});
const commentDeletionInput = z.object({ ...ofThread, commentId: rules.commentId, ...seen });
const threadDeletionInput = z.object({ ...ofThread, ...seen });

/**
 * A `stale` answer must name a different version than the one expected. If 3 was expected and the
 * server reports `stale` with version 3, the answer contradicts itself and is rejected.
 */
const otherThan = (version: number) => rules.stateVersion.refine((found) => found !== version, wrongReceipt);

const flag = rule(z.boolean(), 'board_review_capability_invalid');
/**
 * If the board was not found, the list must still be there, but empty.
 */
const noThreads = rule(z.array(z.unknown()).max(0), wrongReceipt.error);
/**
 * Checks only the outline: a limited number of threads, each with a list of comments. The loose
 * object keeps the other fields, which `readReviewThread` checks later for each thread, so that
 * one bad thread doesn't spoil the rest. A thread without a list of comments does reject the whole
 * snapshot.
 */
const threadList = rule(
  z.array(z.looseObject({ comments: z.array(z.unknown()) })).max(MAX_THREADS),
  'board_review_snapshot_invalid',
);
const accessRole = rule(
  z.enum(['owner', 'reviewer', 'admin', 'editor', 'external_editor']),
  'board_review_access_role_invalid',
);

/**
 * Reads all threads of a board, or a single one if `threadId` is given. The answer passes from the
 * check of its outline to the check of each thread, and then to the rules between threads.
 */
export async function getBoardReviewSnapshot(
  client: SupabaseClient,
  actor: string,
  input: LooseRecord,
): Promise<BoardReviewSnapshot> {
  // Only the check matters here, and its result is dropped. An invalid user id stops the call
  // before any request, but the id itself is not sent.
  rules.read(rules.userId, actor);
  const boardId = rules.read(rules.boardId, input.boardId);
  // Only `undefined` means the whole board. Any other value, including null, must pass the rule
  // for thread ids.
  const threadId = input.threadId === undefined ? null : rules.read(rules.threadId, input.threadId);
  const answer = await rules.call(client, 'get_board_review_snapshot', {
    p_board_id: boardId,
    ...(threadId && { p_thread_id: threadId }),
  });
  const echo = { board_id: same(rules.boardId, boardId) };
  // The status of the row selects the schema. Each one also demands the requested board id, so an
  // answer about another board can't be shown under this one.
  const row = rules.change(withCapabilities(answer), {
    ok: z.object({ ...echo, threads: threadList, access_role: accessRole, can_write: flag, can_moderate: flag }),
    board_not_found: z.object({ ...echo, threads: noThreads, access_role: none, can_write: none, can_moderate: none }),
  });
  if (row.status === 'board_not_found') {
    const nothing = { accessRole: null, canWrite: false, canModerate: false, threads: [], truncated: false };
    return { status: row.status, boardId, ...nothing };
  }
  // Moderating includes writing, so a row that allows only the former is contradictory.
  if (row.can_moderate && !row.can_write) throw rules.refusal('rpc_receipt_invalid');
  // Counts the comments as they arrived, before invalid ones are left out. More than the maximum
  // means that the server did not keep to the limit, so the snapshot is rejected rather than cut.
  if (row.threads.reduce((total, { comments }) => total + comments.length, 0) > MAX_COMMENTS) throw broken();
  // Invalid entries must be gone before `validateThreads` runs, because it compares ids and
  // parents across all threads.
  const threads = validEntries(row.threads, (thread) => readReviewThread(thread, boardId));
  const commentCount = validateThreads(threads);
  // `truncated` is inferred from the kept entries: a list that exactly fills a limit may have been
  // cut there.
  return {
    status: 'ok',
    boardId,
    accessRole: row.access_role,
    canWrite: row.can_write,
    canModerate: row.can_moderate,
    threads,
    truncated: threads.length === MAX_THREADS || commentCount === MAX_COMMENTS,
  };
}

/** Older servers don't send the two permissions. For shared boards, they follow from the role. */
function withCapabilities(answer: unknown): unknown {
  // Anything but a list is passed on unchanged, and `rules.change` judges it.
  if (!Array.isArray(answer)) return answer;
  return answer.map((row) => {
    // Both fields must be absent. A row with just one of them is not from an older server and is
    // left to fail the check.
    const isOlder = isRecord(row) && !('can_write' in row) && !('can_moderate' in row);
    if (!isOlder || (row.access_role !== 'owner' && row.access_role !== 'reviewer')) return row;
    // A reviewer gets write access without moderation, an owner gets both. Other roles get nothing
    // added, because their rights can't be derived, and the missing flags then fail the schema.
    return { ...row, can_write: true, can_moderate: row.access_role === 'owner' };
  });
}

const broken = () => codedError('board_review_snapshot_invalid');

/** Checks that ids are unique, and that replies are in the thread of their parent and only one level deep. */
function validateThreads(threads: readonly BoardReviewThread[]): number {
  // Each comment takes the id of its thread along, since the comparison with its parent needs
  // both.
  const comments = threads.flatMap((thread) => thread.comments.map((comment) => ({ ...comment, threadId: thread.id })));
  const byId = new Map(comments.map((comment) => [comment.id, comment]));
  // Threads and comments are checked separately, so a thread may share an id with a comment.
  // Duplicates must be rejected before `byId` is used, because the map keeps only the last comment
  // of an id.
  for (const ids of [threads, comments].map((list) => list.map(({ id }) => id))) {
    rejectDuplicates(ids, 'board_review_snapshot_duplicate');
  }
  for (const { parentCommentId, threadId } of comments) {
    // The parent is missing if the list was truncated before it, or if it was left out.
    const parent = parentCommentId === null ? null : byId.get(parentCommentId);
    // If B replies to A and C replies to B, C is rejected, because its parent B has a parent
    // itself. A parent in another thread is rejected too.
    if (parent && (parent.threadId !== threadId || parent.parentCommentId !== null)) throw broken();
  }
  return comments.length;
}

/**
 * The fields that describe a thread after a comment was created. `noCreation` has the same ones,
 * empty and with the comment id, so that `creationOf` can read both kinds of rows.
 */
const creation = {
  thread_status: rules.threadStatus,
  state_version: rules.stateVersion,
  created_at: rules.time,
  updated_at: rules.time,
};
const noCreation = { comment_id: none, thread_status: none, state_version: none, created_at: none, updated_at: none };

/**
 * Creates a thread together with its first comment. Refusals by the server are returned as a
 * status, while invalid input and answers that don't match throw.
 */
export async function createBoardReviewThread(
  client: SupabaseClient,
  actor: string,
  input: LooseRecord,
): Promise<ReviewThreadCreation> {
  rules.read(rules.userId, actor);
  const { boardId, threadId, commentId, anchor, canvasId, body, mediaAssetIds } = rules.read(creationInput, input);
  // The server finds the board of a node itself, because nodes can move to another board.
  const isOnOtherBoard = anchor.kind === 'board' && canvasId && canvasId !== primaryBoardCanvasId(boardId);
  // The canvas is sent only for a point on a canvas other than the primary one. Without the
  // parameter, the request has the same form as for a board with a single canvas.
  const answer = await callWithPictures(client, 'create_board_review_thread', mediaAssetIds, {
    p_board_id: boardId,
    p_thread_id: threadId,
    p_comment_id: commentId,
    p_anchor_kind: anchor.kind,
    p_anchor_x: anchor.x,
    p_anchor_y: anchor.y,
    p_anchor_node_id: anchor.nodeId,
    ...(isOnOtherBoard && { p_anchor_canvas_id: canvasId }),
    p_body: body,
  });
  const echo = { board_id: same(rules.boardId, boardId) };
  // The server must return exactly the ids that were sent. Otherwise the receipt belongs to
  // another creation.
  const ids = { thread_id: same(rules.threadId, threadId), comment_id: same(rules.commentId, commentId) };
  const row = rules.change(answer, {
    created: z.object({ ...echo, ...ids, ...creation }),
    ...each(['board_not_found', 'review_read_only'], z.object({ ...echo, thread_id: none, ...noCreation })),
  });
  // The ids are taken from the row and not from the input, so they are null after a refusal and
  // can't be mistaken for a stored thread.
  return { status: row.status, boardId, threadId: row.thread_id, commentId: row.comment_id, ...creationOf(row) };
}

/**
 * Adds a comment or a reply to an existing thread. On some refusals the result still carries the
 * current state of the thread, which lets the caller update its view.
 */
export async function addBoardReviewComment(
  client: SupabaseClient,
  actor: string,
  input: LooseRecord,
): Promise<ReviewCommentCreation> {
  rules.read(rules.userId, actor);
  const { boardId, threadId, commentId, ...comment } = rules.read(commentInput, input);
  const expected = comment.expectedStateVersion;
  const answer = await callWithPictures(client, 'add_board_review_comment', comment.mediaAssetIds, {
    p_board_id: boardId,
    p_thread_id: threadId,
    p_comment_id: commentId,
    p_parent_comment_id: comment.parentCommentId,
    p_body: comment.body,
    p_expected_state_version: expected,
  });
  const echo = echoOf({ boardId, threadId });
  // The order matters: `creation` is spread first, and then the two fields that exist only for a
  // stored comment are replaced by `none`. Status, version and time of the thread remain required.
  const refused = z.object({ ...echo, ...creation, comment_id: none, created_at: none });
  const unmoved = same(rules.stateVersion, expected);
  // Each refusal must fit its reason. With expected version 3, `thread_resolved` needs a resolved
  // thread at version 3, `parent_not_found` an open one at 3, and `stale` any version but 3. For
  // `created`, the new version is not tied to the expected one.
  const row = rules.change(answer, {
    created: z.object({ ...echo, ...creation, comment_id: same(rules.commentId, commentId) }),
    stale: refused.extend({ state_version: otherThan(expected) }),
    thread_resolved: refused.extend({ thread_status: same(rules.threadStatus, 'resolved'), state_version: unmoved }),
    parent_not_found: refused.extend({ thread_status: same(rules.threadStatus, 'open'), state_version: unmoved }),
    ...each(['board_not_found', 'review_read_only', 'thread_not_found'], z.object({ ...echo, ...noCreation })),
  });
  return { status: row.status, boardId, threadId, commentId: row.comment_id, ...creationOf(row) };
}

/**
 * Resolves or reopens a thread. The id of the user is kept here, because the receipt must name
 * that user as the one who resolved it.
 */
export async function setBoardReviewThreadResolution(
  client: SupabaseClient,
  actor: string,
  input: LooseRecord,
): Promise<ReviewResolution> {
  const actorId = rules.read(rules.userId, actor);
  const { resolved, boardId, threadId, expectedStateVersion: expected } = rules.read(resolutionInput, input);
  const answer = await rules.call(client, 'set_board_review_thread_resolution', {
    p_board_id: boardId,
    p_thread_id: threadId,
    p_resolved: resolved,
    p_expected_state_version: expected,
  });
  const echo = echoOf({ boardId, threadId });
  // The common form of all answers that describe an existing thread. The statuses below narrow
  // single fields of it.
  const state = z.object({
    ...echo,
    thread_status: rules.threadStatus,
    state_version: rules.stateVersion,
    resolved_by: rules.userIdOrNull,
    resolved_at: rules.timeOrNull,
    updated_at: rules.time,
  });
  const wanted = same(rules.threadStatus, resolved ? 'resolved' : 'open');
  // A real change raises the version by exactly one. With expected version 4, `resolved` and
  // `reopened` must report 5, `unchanged` 4, and `stale` anything but 4.
  const next = same(rules.stateVersion, expected + 1);
  // The refinement ignores the value and looks only at the request. If reopening was requested,
  // the answer `resolved` is thereby rejected, whatever its fields say.
  const whenAsked = (isAsked: boolean) => wanted.refine(() => isAsked, wrongReceipt);
  const row = rules.change(answer, {
    resolved: state.extend({
      thread_status: whenAsked(resolved),
      state_version: next,
      resolved_by: same(rules.userId, actorId),
    }),
    reopened: state.extend({ thread_status: whenAsked(!resolved), state_version: next }),
    unchanged: state.extend({ thread_status: wanted, state_version: same(rules.stateVersion, expected) }),
    stale: state.extend({ state_version: otherThan(expected) }),
    ...each(
      ['board_not_found', 'review_read_only', 'thread_not_found'],
      z.object({
        ...echo,
        thread_status: none,
        state_version: none,
        resolved_by: none,
        resolved_at: none,
        updated_at: none,
      }),
    ),
  });
  const { thread_status: threadStatus, resolved_by: resolvedBy, resolved_at: resolvedAt } = row;
  // A resolved thread needs a time, but its user may be null. Any other thread must have neither.
  // This also covers `stale` and `unchanged`, whose schemas allow each field on its own to be
  // null. Rows without a thread pass, because all three values are null.
  const isConsistent = threadStatus === 'resolved' ? resolvedAt !== null : resolvedBy === null && resolvedAt === null;
  if (!isConsistent) throw rules.refusal('rpc_receipt_invalid');
  const versions = { stateVersion: row.state_version, updatedAt: row.updated_at };
  return { status: row.status, boardId, threadId, threadStatus, resolvedBy, resolvedAt, ...versions };
}

/**
 * Deletes one comment. The answer must repeat its id for every status, even if the comment was not
 * found.
 */
export async function deleteBoardReviewComment(
  client: SupabaseClient,
  actor: string,
  input: LooseRecord,
): Promise<ReviewCommentDeletion> {
  rules.read(rules.userId, actor);
  const { boardId, threadId, commentId, expectedStateVersion: expected } = rules.read(commentDeletionInput, input);
  const answer = await rules.call(client, 'delete_board_review_comment', {
    p_board_id: boardId,
    p_thread_id: threadId,
    p_comment_id: commentId,
    p_expected_state_version: expected,
  });
  const echo = { ...echoOf({ boardId, threadId }), comment_id: same(rules.commentId, commentId) };
  // A deletion may leave the version as it was or raise it by one. With expected version 7, both 7
  // and 8 are accepted, and anything else is rejected.
  const nowOrNext = rules.stateVersion.refine((found) => found === expected || found === expected + 1, wrongReceipt);
  // The form for refusals that leave the comment in place: the thread has a time of change, but
  // there is no time of deletion.
  const kept = z.object({ ...echo, updated_at: rules.time, deleted_at: none });
  const row = rules.change(answer, {
    deleted: z.object({ ...echo, state_version: nowOrNext, deleted_at: rules.time, updated_at: rules.time }),
    ...each(
      ['comment_not_found', 'delete_forbidden'],
      kept.extend({ state_version: same(rules.stateVersion, expected) }),
    ),
    stale: kept.extend({ state_version: otherThan(expected) }),
    ...each(
      ['board_not_found', 'review_read_only', 'thread_not_found'],
      z.object({ ...echo, state_version: none, deleted_at: none, updated_at: none }),
    ),
  });
  const { status, state_version: stateVersion, deleted_at: deletedAt, updated_at: updatedAt } = row;
  return { status, boardId, threadId, commentId, stateVersion, deletedAt, updatedAt };
}

/**
 * Deletes a thread with its comments and returns how many the server reports as deleted.
 */
export async function deleteBoardReviewThread(
  client: SupabaseClient,
  actor: string,
  input: LooseRecord,
): Promise<ReviewThreadDeletion> {
  rules.read(rules.userId, actor);
  const { boardId, threadId, expectedStateVersion: expected } = rules.read(threadDeletionInput, input);
  const answer = await rules.call(client, 'delete_board_review_thread', {
    p_board_id: boardId,
    p_thread_id: threadId,
    p_expected_state_version: expected,
  });
  const unmoved = same(rules.stateVersion, expected);
  const kept = z.object({ ...echoOf({ boardId, threadId }), deleted_comment_count: none, deleted_at: none });
  // `deleted` must report the expected version itself and not the next one, since no thread
  // remains that could have a newer one. Count and time are filled only for this status, and the
  // version is empty if the thread could not be accessed.
  const row = rules.change(answer, {
    deleted: kept.extend({ state_version: unmoved, deleted_comment_count: rules.count, deleted_at: rules.time }),
    delete_forbidden: kept.extend({ state_version: unmoved }),
    stale: kept.extend({ state_version: otherThan(expected) }),
    ...each(['board_not_found', 'review_read_only', 'thread_not_found'], kept.extend({ state_version: none })),
  });
  const { status, deleted_comment_count: deletedCommentCount, state_version: stateVersion } = row;
  return { status, boardId, threadId, deletedCommentCount, stateVersion, deletedAt: row.deleted_at };
}

/** If there are images, one procedure stores the comment together with the references to them. */
function callWithPictures(client: SupabaseClient, procedure: string, pictures: readonly string[], parameters: object) {
  // Without images, the plain procedure is called and no empty list is sent. With images,
  // `create_board_review_thread` becomes `create_board_review_thread_with_media`, so every
  // procedure passed here needs such a counterpart on the server.
  if (!pictures.length) return rules.call(client, procedure, parameters);
  return rules.call(client, `${procedure}_with_media`, { ...parameters, p_media_asset_ids: pictures });
}

/**
 * Ties an answer to the requested board and thread, for the changes where even a refusal must
 * repeat both ids.
 */
function echoOf({ boardId, threadId }: { boardId: ProjectId; threadId: string }) {
  return { board_id: same(rules.boardId, boardId), thread_id: same(rules.threadId, threadId) };
}

/**
 * Derived from the schemas in `creation`, so a new field there is required here as well. Null is
 * allowed because refusals leave these fields empty.
 */
type CreationRow = { [Field in keyof typeof creation]: z.output<(typeof creation)[Field]> | null };

function creationOf(row: CreationRow) {
  return {
    threadStatus: row.thread_status,
    stateVersion: row.state_version,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
}
