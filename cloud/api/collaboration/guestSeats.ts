/**
 * Keeps track of the guests who are connected to boards. A ticket opens one board, and is valid only as long as its
 * link.
 */
import type { WebSocket } from 'ws';
import { GUEST_ID_PATTERN } from '../../../src/shared/board/collaboration/presence/participants.ts';
import type { Cloud } from '../../contract.ts';
import { type Guest, readGuest } from '../boardLinks/guests.ts';
import { CLOSE_REASONS, type CloseReason, closeReasonOf, type Place, readAccess } from './places.ts';

export interface SeatedGuest extends Guest {
  ticket: string;
}

export function createGuestSeats(cloud: Cloud) {
  /** In the order of their arrival. */
  const seated = new Map<WebSocket, SeatedGuest>();

  /** Counts a person with two open windows once. */
  const idsOn = (linkId: string) => [
    ...new Set([...seated.values()].filter((guest) => guest.linkId === linkId).map(({ id }) => id)),
  ];

  /** Returns the guest, or the reason why the ticket is not valid now. */
  async function check(ticket: string): Promise<SeatedGuest | CloseReason> {
    const guest = await readGuest(cloud, ticket);
    if (!guest) return CLOSE_REASONS.accessChanged;
    const access = await readAccess(cloud.database, guest.boardId, null);
    const isOpen = access?.sharingMode === 'shared';
    // All other rules are the same as for members.
    const closeReason = closeReasonOf(access && { ...access, role: isOpen ? 'viewer' : null }, guest);
    return closeReason ?? { ...guest, ticket };
  }

  return {
    check,

    /** Returns the guest, or the reason why the guest may not join. */
    async admit(socket: WebSocket, ticket: string, place: Place): Promise<SeatedGuest | CloseReason> {
      const guest = await check(ticket);
      if ('code' in guest) return guest;
      if (guest.boardId !== place.boardId || guest.canvasId !== place.canvasId) return CLOSE_REASONS.accessChanged;
      const others = idsOn(guest.linkId).filter((id) => id !== guest.id);
      if (others.length >= (guest.maxGuests ?? Number.POSITIVE_INFINITY)) return CLOSE_REASONS.accessChanged;
      // The regular review checks one ticket per socket. A second ticket would stay valid after its link has ended.
      if ((seated.get(socket)?.ticket ?? ticket) !== ticket) return CLOSE_REASONS.accessChanged;
      if (socket.readyState === socket.OPEN) seated.set(socket, guest);
      return guest;
    },

    /** Returns null if the guest may stay, otherwise the reason for the disconnect. */
    async review(socket: WebSocket): Promise<CloseReason | null> {
      const known = seated.get(socket);
      const guest = known && (await check(known.ticket));
      if (!guest) return CLOSE_REASONS.accessChanged;
      if ('code' in guest) return guest;
      // If the limit was lowered, the guests who joined last must leave.
      const position = idsOn(guest.linkId).indexOf(guest.id);
      return position < (guest.maxGuests ?? Number.POSITIVE_INFINITY) ? null : CLOSE_REASONS.accessChanged;
    },

    leave: (socket: WebSocket): void => void seated.delete(socket),

    countOthers: ({ linkId, id: own }: Pick<Guest, 'linkId' | 'id'>): number =>
      idsOn(linkId).filter((id) => id !== own).length,

    at: (boardId: string): SeatedGuest[] => [...seated.values()].filter((guest) => guest.boardId === boardId),
  };
}

/** Returns whether a presence message shows the guest under their own id and name. */
export function isGuestsOwnState({ id, name }: Guest, state: Record<string, unknown>): boolean {
  const isNobodyElse = state.actorUserId == null && GUEST_ID_PATTERN.test(id) && state.guestId === id;
  return isNobodyElse && name !== null && state.guestName === name;
}
