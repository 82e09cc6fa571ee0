/*
 * Tracks in memory which members are in which realtime room and delivers broadcasts and presence
 * to them. A room's set of members appears with the first entry and is dropped when the last
 * member leaves. Listening rights are looked up at each delivery, so changed rights count from the
 * next message on, without entering again. The presence that is shown lives on the member itself,
 * and the room reads it from there.
 */
import { type Broadcast, writeBroadcast } from './frames.ts';
import { type Member, type PresenceEntry, sendToMember } from './member.ts';
import type { Extension } from './rights.ts';

/**
 * Returns separate rooms for public and private topics of the same name, so that private messages never reach public
 * members.
 */
export function roomOf(topic: string, isPrivate: boolean): string {
  return `${isPrivate ? 'private' : 'public'} ${topic}`;
}

export type Rooms = ReturnType<typeof createRooms>;

export function createRooms() {
  const rooms = new Map<string, Set<Member>>();
  let presenceCount = 0;

  function enter(member: Member): void {
    const members = rooms.get(member.room) ?? new Set();
    rooms.set(member.room, members.add(member));
    if (member.presence.enabled && member.rights.listen.includes('presence'))
      sendToMember(member, 'presence_state', presenceState(members));
  }

  function leave(member: Member): void {
    // Needs member.room to still name the room being left, because the diff is sent there.
    show(member, null);
    const members = rooms.get(member.room);
    members?.delete(member);
    if (members?.size === 0) rooms.delete(member.room);
  }

  function listeners(room: string, extension: Extension): Member[] {
    return [...(rooms.get(room) ?? [])].filter(({ rights }) => rights.listen.includes(extension));
  }

  function broadcast(room: string, message: Broadcast, sender: Member | null): void {
    const frame = writeBroadcast(message);
    for (const member of listeners(room, 'broadcast'))
      if (member !== sender || member.hearsItself) member.transmit(frame);
  }

  /** Shows the member's presence to others, or removes it if `entry` is null. */
  function show(member: Member, entry: Record<string, unknown> | null): void {
    const { key, shown: before } = member.presence;
    // The counter gives each shown entry its own phx_ref. If entry 1 is replaced by entry 2, the
    // diff lists 2 under joins and 1 under leaves.
    const shown = entry && { ...entry, phx_ref: String(++presenceCount) };
    member.presence.shown = shown;
    if (!before && !shown) return;
    const diff = {
      joins: shown ? { [key]: { metas: [shown] } } : {},
      leaves: before ? { [key]: { metas: [before] } } : {},
    };
    for (const other of listeners(member.room, 'presence'))
      if (other.presence.enabled) sendToMember(other, 'presence_diff', diff);
  }

  return { enter, leave, broadcast, show, members: () => [...rooms.values()].flatMap((members) => [...members]) };
}

function presenceState(members: Set<Member>): Record<string, { metas: PresenceEntry[] }> {
  // Without a prototype, a presence key such as __proto__ is stored like any other.
  const state: Record<string, { metas: PresenceEntry[] }> = Object.create(null);
  // Members that share a key are listed together in its metas.
  for (const { presence } of members)
    if (presence.shown) state[presence.key] = { metas: [...(state[presence.key]?.metas ?? []), presence.shown] };
  return state;
}
