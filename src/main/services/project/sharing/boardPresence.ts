/** Who is in a board at this moment. Only the collaboration service knows, and it is asked when somebody looks. */
import { z } from 'zod';
import type { BoardPresenceSummary, PresenceFailure } from '../../../../shared/channels/boardShare.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { uuid, wholeNumber } from '../../../../shared/records/shapes.ts';
import { askCollaborationServer, askingAccount, type RequestSurroundings } from './collaborationRequests.ts';
import { trimmedText } from './shareRules.ts';

const PRESENCE_ROUTE = '/api/collaboration/presence';
const REQUEST_TIMEOUT_MS = 10_000;
const MAX_BOARDS = 100;
const MAX_SHOWN_USERS = 3;

const question = z.array(trimmedText(200)).max(MAX_BOARDS);
const inBoard = z
  .object({ boardId: z.string(), count: wholeNumber(1), userIds: z.array(uuid).min(1).max(MAX_SHOWN_USERS) })
  .refine(({ count, userIds }) => userIds.length <= count);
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
  input: LooseRecord,
  surroundings?: RequestSurroundings,
): Promise<BoardPresenceSummary | PresenceFailure> {
  const { data: asked } = question.safeParse(input.boardIds);
  if (!asked) return failure('request_invalid');
  const account = askingAccount(input.expectedUserId, surroundings);
  if (!account) return failure('auth_unavailable');
  const boardIds = [...new Set(asked)];
  if (!boardIds.length) return { success: true, presenceKnown: true, boards: [] };
  const { accessToken } = account;
  const request = { path: PRESENCE_ROUTE, accessToken, body: { boardIds }, timeoutMs: REQUEST_TIMEOUT_MS };
  const answer = await askCollaborationServer(request, surroundings);
  if (answer.kind === 'unconfigured') return failure('server_unconfigured');
  if (answer.kind === 'timeout') return failure('timeout');
  if (answer.kind === 'failed') return failure('transport_failed');
  if (!account.isStillSignedIn()) return failure('account_changed');
  if (!answer.ok) return failure(`http_${answer.status}`);
  const { data } = summary.safeParse(answer.body);
  const named = data?.boards.map(({ boardId }) => boardId) ?? [];
  const isOfQuestion = new Set(named).size === named.length && named.every((id) => boardIds.includes(id));
  return data && isOfQuestion ? { success: true, ...data } : failure('receipt_invalid');
}

function failure(reason: string): PresenceFailure {
  return { success: false, source: 'board-presence', error: `board_presence_${reason}` };
}
