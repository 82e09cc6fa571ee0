/** Returns which other users currently have the listed boards open. */
import { z } from 'zod';
import type { BoardPresenceSummary, PresenceFailure } from '../../../../shared/channels/boardShare.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { uuid, wholeNumber } from '../../../../shared/records/shapes.ts';
import type { RequestDependencies } from './collaborationRequests.ts';
import { readPresence } from './presenceReads.ts';
import { trimmedText } from './shareRules.ts';

const PRESENCE_ROUTE = '/api/collaboration/presence';
const MAX_BOARDS = 100;
const MAX_SHOWN_USERS = 3;

const question = z.array(trimmedText(200)).max(MAX_BOARDS);
/**
 * The count may exceed the listed users, because at most three are listed: a count of 7 with three
 * ids passes, but a count of 2 with three ids does not.
 */
const inBoard = z
  .object({ boardId: z.string(), count: wholeNumber(1), userIds: z.array(uuid).min(1).max(MAX_SHOWN_USERS) })
  .refine(({ count, userIds }) => userIds.length <= count);
/**
 * If presence is unknown, the entries are not examined and the result is an empty list, so callers
 * can't mistake them for real presence.
 */
const summary = z.union([
  z.object({
    presenceKnown: z.literal(false),
    boards: z
      .array(z.unknown())
      .max(MAX_BOARDS)
      .transform(() => []),
  }),
  z.object({ presenceKnown: z.literal(true), boards: z.array(inBoard).max(MAX_BOARDS) }),
]);

export async function readBoardPresenceSummary(
  { boardIds: asked, expectedUserId }: LooseRecord,
  surroundings?: RequestDependencies,
): Promise<BoardPresenceSummary | PresenceFailure> {
  const { data: named } = question.safeParse(asked);
  if (!named) return failure('request_invalid');
  // Repeated ids are sent once: a, b, a becomes a, b.
  const boardIds = [...new Set(named)];
  // Each board may appear once, and only if it was asked for. Boards may be absent: for a and b,
  // an answer with only b passes, but one with b twice or with c fails.
  const answer = summary.refine(({ boards }) => {
    const answered = new Set(boards.map(({ boardId }) => boardId));
    return answered.size === boards.length && answered.isSubsetOf(new Set(boardIds));
  });
  const body = boardIds.length ? { boardIds } : null;
  const read = await readPresence({ path: PRESENCE_ROUTE, expectedUserId, body, answer }, surroundings);
  if ('failure' in read) return failure(read.failure);
  // Without data, presence counts as known and empty, not as unknown.
  return { success: true, ...(read.data ?? { presenceKnown: true, boards: [] }) };
}

function failure(reason: string): PresenceFailure {
  return { success: false, source: 'board-presence', error: `board_presence_${reason}` };
}
