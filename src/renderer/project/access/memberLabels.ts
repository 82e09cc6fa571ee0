/** What the people on a board are called, asked for once for each of them. */
import type { Calls } from '../../../shared/channels/index.ts';

type ProfilesAnswer = Calls['board-share:list-profiles']['answer'];

export interface MemberQuestion {
  accountUserId: string;
  board: { boardId: string; userIds: readonly string[] };
  /** A team's boards name only those who are asked for. */
  kind: 'team' | 'shared';
  listProfiles: (question: Calls['board-share:list-profiles']['argument']) => Promise<ProfilesAnswer>;
}

export const UNNAMED = '?';

/** By account and person: one account may see of somebody what another may not. */
const labels = new Map<string, string>();

/** In the order of the question. Whoever cannot be named is "?". */
export async function resolveMemberLabels(question: MemberQuestion): Promise<string[]> {
  const { accountUserId, board, kind, listProfiles } = question;
  const keyOf = (userId: string) => `${accountUserId}:${userId}`;
  const missing = board.userIds.filter((userId) => !labels.has(keyOf(userId)));
  if (missing.length > 0) {
    const answer = await listProfiles({
      expectedUserId: accountUserId,
      boardId: board.boardId,
      ...(kind === 'team' && { participantUserIds: missing }),
    }).catch(() => null);
    for (const { userId, displayName, email } of answer?.success ? answer.profiles : []) {
      const label = displayName ?? email;
      if (label && missing.includes(userId)) labels.set(keyOf(userId), label);
    }
  }
  return board.userIds.map((userId) => labels.get(keyOf(userId)) ?? UNNAMED);
}
