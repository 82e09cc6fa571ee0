/** Validates the threads and comments of a review, from windows as well as from the server. */

import { z } from 'zod';
import { isCanvasIdOfBoard, primaryBoardCanvasId } from '../../../../shared/board/rows/boardCanvasIds.ts';
import type {
  BoardReviewAnchor,
  BoardReviewComment,
  BoardReviewThread,
} from '../../../../shared/channels/boardReview.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { MAX_DISPLAY_NAME_LENGTH } from '../../../../shared/limits.ts';
import { anyValue, sha256Hex, wholeNumber } from '../../../../shared/records/shapes.ts';
import { validEntries } from '../../../../shared/records/validEntries.ts';
import { createShareRules, idRule, rule } from '../sharing/shareRules.ts';

/**
 * Defines what valid review data looks like and turns raw values into threads and comments with a
 * fixed form. Single rules pair a schema with the error code to report, and the forms for threads
 * and comments are built from them. Reading a thread first checks its fields, then the conditions
 * between fields, and finally its comments one by one. Fields whose validity depends on others are
 * let through by the forms and checked in the reading functions.
 */
export const MAX_THREADS = 100;
export const MAX_COMMENTS = 500;
const MAX_COORDINATE = 10_000_000;
const MAX_COUNT = 2_147_483_647;

const SAFE_RPC_ERROR_CODES = [
  'authentication_required',
  'board_review_anchor_invalid',
  'board_review_board_id_invalid',
  'board_review_comment_input_invalid',
  'board_review_delete_input_invalid',
  'board_review_media_comment_invalid',
  'board_review_media_invalid',
  'board_review_media_missing',
  'board_review_media_scope_unsupported',
  'board_review_media_storage_refused',
  'board_review_resolution_input_invalid',
  'board_review_request_reused',
  'board_review_thread_delete_input_invalid',
  'board_review_thread_input_invalid',
];

/** Counts characters as a reader does, not UTF-16 code units. */
const trimmedPoints = (longest: number) =>
  z.string().refine((text) => text !== '' && text === text.trim() && [...text].length <= longest);
/**
 * Accepts null or a missing field and gives null. Any other value is refused, so an anchor can't
 * carry fields of the other kind.
 */
const empty = z.null().default(null);
const coordinate = z.number().min(-MAX_COORDINATE).max(MAX_COORDINATE);

/**
 * A position needs both coordinates and no node; a node anchor needs an id and no coordinates. For
 * example, kind "node" with x 5 is refused even if its node id is valid.
 */
const anchor = z.union([
  z.object({ kind: z.literal('board'), x: coordinate, y: coordinate, nodeId: empty }),
  z.object({ kind: z.literal('node'), x: empty, y: empty, nodeId: trimmedPoints(200) }),
]) satisfies z.ZodType<BoardReviewAnchor>;

/** Requires a time zone and an existing date. */
const time = z
  .string()
  .regex(/^(?!0000)\d{4}-\d\d-\d\d[T ]\d\d:\d\d:\d\d(\.\d{1,9})?(Z|[+-]\d\d:\d\d)$/)
  .transform((text) => text.replace(' ', 'T').replace(/(\.\d{3})\d+/, '$1'))
  .pipe(z.iso.datetime({ offset: true }))
  .transform((text) => new Date(text).toISOString());

/** Names are normalized, never refused. */
const displayName = z
  .string()
  .nullish()
  .transform((name) => {
    // Each run of white space, including line breaks, becomes one space, so "  Board \n Owner "
    // becomes "Board Owner".
    const tidy = name?.replace(/\s+/g, ' ').trim() ?? '';
    // Cuts by code points, so that a character made of two code units isn't split. The cut can
    // leave a space at the end, hence the second trim. A name with nothing left becomes null.
    return [...tidy].slice(0, MAX_DISPLAY_NAME_LENGTH).join('').trim() || null;
  });

/**
 * A missing list becomes an empty one and duplicates are removed. The limit applies before that:
 * five ids are refused even if two are equal.
 */
const mediaAssetIds = z
  .array(sha256Hex)
  .max(4)
  .nullish()
  .transform((ids) => [...new Set(ids)]);

const shared = createShareRules('board_review', SAFE_RPC_ERROR_CODES, { unknownStatus: 'rpc_receipt_invalid' });
const wrongCommentId = 'board_review_comment_id_invalid';
const commentId = idRule(wrongCommentId);
const brokenSnapshot = 'board_review_snapshot_invalid';
/**
 * Makes a field optional without hiding errors: missing and null both give null, but a present
 * value that breaks the schema is still refused.
 */
const orNull = <Value>(schema: z.ZodType<Value>) => z.union([z.null(), schema]).default(null);

/**
 * The shared rules come first, so an entry below replaces a shared one of the same name.
 */
export const reviewRules = {
  ...shared,
  boardId: rule(trimmedPoints(200), 'board_review_board_id_invalid'),
  threadId: idRule('board_review_thread_id_invalid'),
  commentId,
  commentIdOrNull: rule(orNull(commentId), wrongCommentId),
  anchor: rule(anchor, 'board_review_anchor_invalid'),
  canvasIdOrAbsent: rule(z.string().optional(), 'board_review_anchor_invalid'),
  body: rule(trimmedPoints(4000), 'board_review_body_invalid'),
  mediaAssetIds: rule(mediaAssetIds, 'board_review_media_invalid'),
  stateVersion: rule(wholeNumber(1, MAX_COUNT), 'board_review_state_version_invalid'),
  count: rule(wholeNumber(0, MAX_COUNT), 'board_review_count_invalid'),
  threadStatus: rule(z.enum(['open', 'resolved']), 'board_review_thread_status_invalid'),
  time: rule(time, 'board_review_timestamp_invalid'),
  timeOrNull: rule(orNull(time), 'board_review_timestamp_invalid'),
  userIdOrNull: rule(orNull(shared.userId), 'board_review_user_id_invalid'),
};

const rules = reviewRules;

/**
 * The body is accepted as it is, because only readComment knows whether the comment is deleted and
 * must have none.
 */
const commentForm = z.object({
  id: rules.commentId,
  isDeleted: rule(z.boolean(), brokenSnapshot),
  body: anyValue,
  mediaAssetIds: rule(mediaAssetIds, brokenSnapshot),
  parentCommentId: rules.commentIdOrNull,
  authorUserId: rules.userIdOrNull,
  authorDisplayName: rule(displayName, 'board_review_display_name_invalid'),
  createdAt: rules.time,
  updatedAt: rules.time,
});

/**
 * The anchor arrives as separate fields. They stay unchecked here and are validated together once
 * they are combined into one object.
 */
const threadForm = z.object({
  id: rules.threadId,
  boardId: rules.boardId,
  anchorKind: anyValue,
  anchorX: anyValue,
  anchorY: anyValue,
  anchorNodeId: anyValue,
  canvasId: anyValue,
  status: rules.threadStatus,
  resolvedAt: rules.timeOrNull,
  resolvedBy: rules.userIdOrNull,
  commentCount: rules.count.optional(),
  comments: rule(z.array(z.record(z.string(), z.unknown())).max(MAX_COMMENTS), brokenSnapshot),
  stateVersion: rules.stateVersion,
  createdBy: rules.userIdOrNull,
  createdAt: rules.time,
  updatedAt: rules.time,
});

/** Reads one thread and checks that it belongs to this board. */
export function readReviewThread(value: unknown, asked: string): BoardReviewThread {
  // Takes the raw anchor fields and the canvas id out, so that the spread below doesn't copy them
  // into the result.
  const { anchorKind, anchorX, anchorY, anchorNodeId, canvasId, ...thread } = rules.read(threadForm, value);
  const { status, resolvedAt, resolvedBy } = thread;
  if (thread.boardId !== asked) throw rules.refusal('rpc_receipt_invalid');
  // An open thread must have neither a time nor a user of resolution. A resolved one needs the
  // time, but its user may be null.
  const isConsistent = status === 'open' ? resolvedAt === null && resolvedBy === null : resolvedAt !== null;
  if (!isConsistent) throw codedError(brokenSnapshot);
  const anchor = rules.read(rules.anchor, { kind: anchorKind, x: anchorX, y: anchorY, nodeId: anchorNodeId });
  // Older servers don't send it. On them, positions are always on the original board.
  const knownCanvasId = anchor.kind === 'board' ? primaryBoardCanvasId(asked) : null;
  // A canvas id that doesn't belong to the board is replaced: by the primary canvas for a
  // position, by null for a node. Without a count from the server, the number of received comments
  // is used, taken before they are read one by one.
  return {
    ...thread,
    anchor,
    canvasId: isCanvasIdOfBoard(asked, canvasId) ? canvasId : knownCanvasId,
    commentCount: thread.commentCount ?? thread.comments.length,
    comments: validEntries(thread.comments, readComment),
  };
}

function readComment(value: unknown): BoardReviewComment {
  const { body, ...comment } = rules.read(commentForm, value);
  if (!comment.isDeleted) return { ...comment, body: rules.read(rules.body, body) };
  // A deleted comment must not bring its content along. A missing body counts as null; a body or a
  // media id makes the comment invalid.
  if ((body ?? null) !== null || comment.mediaAssetIds.length) throw codedError(brokenSnapshot);
  return { ...comment, body: null };
}
