/** The display names of people on boards, cached so that each is requested only once. */

import type { Calls } from '../../../shared/channels/index.ts';
import type { ProjectId } from '../../../shared/ids.ts';

type ProfilesAnswer = Calls['board-share:list-profiles']['answer'];

export interface MemberQuestion {
  accountUserId: string;
  board: { boardId: ProjectId; userIds: readonly string[] };
  /** Team boards return only the requested profiles. */
  kind: 'team' | 'shared';
  listProfiles: (question: Calls['board-share:list-profiles']['argument']) => Promise<ProfilesAnswer>;
}

export const UNNAMED = '?';

/** The key contains the account, because accounts may see different details of the same person. */
const labels = new Map<string, string>();

/** Returns the names in the order of `userIds`, with "?" for unknown people. */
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
