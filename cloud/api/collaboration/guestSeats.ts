/** The guests who are on boards now. A ticket opens one board, and counts only as long as its link does. */
import type { WebSocket } from 'ws';
import { GUEST_ID_PATTERN } from '../../../src/shared/board/collaboration/presence/participants.ts';
import type { Cloud } from '../../contract.ts';
import { type Guest, isOpenTo, readGuest } from '../boardLinks/guests.ts';
import { ENDINGS, type Ending, endingOf, type Place, readAccess } from './places.ts';

export interface SeatedGuest extends Guest {
  ticket: string;
}

export function createGuestSeats(cloud: Cloud) {
  /** In the order in which they came. */
  const seated = new Map<WebSocket, SeatedGuest>();

  /** One person may look from two windows. */
  const idsOn = (linkId: string) => [
    ...new Set([...seated.values()].filter((guest) => guest.linkId === linkId).map(({ id }) => id)),
  ];

  /** Returns the reason when the ticket allows nothing now. */
  async function check(ticket: string): Promise<SeatedGuest | Ending> {
    const guest = await readGuest(cloud, ticket);
    if (!guest) return ENDINGS.accessChanged;
    const access = await readAccess(cloud.database, guest.boardId, null);
    const isOpen = access !== null && isOpenTo(guest.kind, access.sharingMode);
    // The rest is decided as for a member.
    const ending = endingOf(access && { ...access, role: isOpen ? 'viewer' : null }, guest);
    return ending ?? { ...guest, ticket };
  }

  return {
    check,

    /** Returns the reason when the guest may not come in. */
    async admit(socket: WebSocket, ticket: string, place: Place): Promise<SeatedGuest | Ending> {
      const guest = await check(ticket);
      if ('code' in guest) return guest;
      if (guest.boardId !== place.boardId || guest.canvasId !== place.canvasId) return ENDINGS.accessChanged;
      const others = idsOn(guest.linkId).filter((id) => id !== guest.id);
      if (others.length >= (guest.maxGuests ?? Number.POSITIVE_INFINITY)) return ENDINGS.accessChanged;
      // The review checks one ticket for each socket. A second one would go on working after its link has ended.
      if ((seated.get(socket)?.ticket ?? ticket) !== ticket) return ENDINGS.accessChanged;
      if (socket.readyState === socket.OPEN) seated.set(socket, guest);
      return guest;
    },

    /** Returns null while the guest may stay. */
    async review(socket: WebSocket): Promise<Ending | null> {
      const known = seated.get(socket);
      const guest = known && (await check(known.ticket));
      if (!guest) return ENDINGS.accessChanged;
      if ('code' in guest) return guest;
      // After the limit was lowered, the last ones have to leave.
      const position = idsOn(guest.linkId).indexOf(guest.id);
      return position < (guest.maxGuests ?? Number.POSITIVE_INFINITY) ? null : ENDINGS.accessChanged;
    },

    leave: (socket: WebSocket): void => void seated.delete(socket),

    countOthers: ({ linkId, id: own }: Pick<Guest, 'linkId' | 'id'>): number =>
      idsOn(linkId).filter((id) => id !== own).length,

    at: (boardId: string): SeatedGuest[] => [...seated.values()].filter((guest) => guest.boardId === boardId),
  };
}

/** Guests show themselves under the name that they gave when they came, and under no other. */
export function isGuestsOwnState({ id, name }: Guest, state: Record<string, unknown>): boolean {
  const isNobodyElse = state.actorUserId == null && GUEST_ID_PATTERN.test(id) && state.guestId === id;
  return isNobodyElse && name !== null && state.guestName === name;
}
