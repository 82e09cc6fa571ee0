/** The other people on a board that a guest has open. Guests send their names with their presence, members don't. */
import { createStore } from 'zustand/vanilla';
import { GUEST_ROUTES, type GuestBoardMember, type OpenedGuestBoard } from '../../../shared/board/guestPage.ts';
import type { BoardPeople } from '../../board/people/people.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import { createBoardProfiles } from '../../project/live/boardProfiles.ts';
import type { GuestConnection, GuestConnectionState } from './guestConnection.ts';

export function peopleOf(
  { ticket, boardId }: OpenedGuestBoard,
  { state, show, ownSession }: Pick<GuestConnection, 'state' | 'show' | 'ownSession'>,
): BoardPeople {
  const readMembers = async () => {
    const response = await fetch(GUEST_ROUTES.members, { headers: { authorization: `Bearer ${ticket}` } });
    if (!response.ok) return { success: false };
    const members = (await response.json()) as readonly GuestBoardMember[];
    const profiles = members.map(({ userId, name }) => ({
      userId,
      displayName: name,
      email: null,
      avatarDataUrl: null,
    }));
    return { success: true, profiles };
  };
  // The page of a guest has no main process, so its server answers.
  const { profiles, learn } = createBoardProfiles({ userId: '', boardId }, readMembers as unknown as InvokeMain);
  const learnMembers = ({ participants }: GuestConnectionState) =>
    void learn(participants.flatMap(({ actorUserId, guestName }) => (guestName ? [] : actorUserId)));
  state.subscribe(learnMembers);
  learnMembers(state.getState());
  return { here: state, profiles, reviewing: createStore(() => new Set<string>()), show, ownSession };
}
