/** The others on a shared board, as a canvas shows them, and what it shows them of this window. */
import type { StoreApi } from 'zustand/vanilla';
import type { LiveDragState } from '../../../shared/board/geometry/liveDrags.ts';
import type { Point } from '../../../shared/board/model.ts';
import type { CollaborationParticipant, CollaborationPresence } from '../../../shared/channels/boardCollaboration.ts';

export interface PersonProfile {
  name: string;
  picture: string | null;
}

export interface BoardPeople {
  /** "closed": the account may not be here any more, or the server no longer supports this version of the program. */
  readonly here: StoreApi<{
    participants: readonly CollaborationParticipant[];
    status: string;
    reason?: string | null;
  }>;
  /** By user id. Whoever is missing is still being asked for. */
  readonly profiles: StoreApi<ReadonlyMap<string, PersonProfile>>;
  /** Sessions whose pointers the review shows. */
  readonly reviewing: StoreApi<ReadonlySet<string>>;
  show(presence: CollaborationPresence): void;
  /** Under which the others see this window; null without a connection. */
  ownSession(): string | null;
}

/** Dark enough for white words, and told apart beside each other. */
const COLOURS = ['#b5532f', '#2f7685', '#7a4fa3', '#3b7a4f', '#94691c', '#3d62b3', '#a83f65', '#5f6626'] as const;

/** Everybody sees a person in the same color. */
export function colourOf(userId: string): string {
  const sum = [...userId].reduce((total, letter) => (total * 31 + letter.charCodeAt(0)) % 9_973, 7);
  return COLOURS[sum % COLOURS.length] ?? COLOURS[0];
}

export type OwnPresence = ReturnType<typeof createOwnPresence>;

/** Gathers what the canvas tells piece by piece. */
export function createOwnPresence({ show }: Pick<BoardPeople, 'show'>) {
  let presence: CollaborationPresence = { cursor: null, selection: [] };
  const change = (next: Partial<CollaborationPresence>) => {
    presence = { ...presence, ...next };
    show(presence);
  };
  return {
    point: (cursor: Point | null) => change({ cursor }),
    select: (nodeIds: Iterable<string>) => change({ selection: [...nodeIds].slice(0, MOST_SELECTED) }),
    drag(drag: LiveDragState | null): void {
      change({ drag });
      // The others keep its last place until the move itself arrives.
      if (drag?.released) presence = { ...presence, drag: null };
    },
  };
}

/** A longer selection would be refused as a whole. */
const MOST_SELECTED = 200;
