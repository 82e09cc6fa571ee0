/** Exchanges pointers, selections and drags with the other users of a shared board. */
import type { StoreApi } from 'zustand/vanilla';
import type { LiveDragState } from '../../../shared/board/geometry/liveDrags.ts';
import type { Point } from '../../../shared/board/model.ts';
import type {
  CollaborationParticipant,
  CollaborationPresence,
  CollaborationScope,
} from '../../../shared/channels/boardCollaboration.ts';
import { i18n } from '../../locales/index.ts';

export interface PersonProfile {
  name: string;
  picture: string | null;
}

export interface BoardPeople {
  /**
   * "closed" means that the account lost its access, or that the server no longer supports this version of the program.
   */
  readonly here: StoreApi<{
    participants: readonly CollaborationParticipant[];
    status: string;
    reason?: string | null;
    scope?: CollaborationScope | null;
  }>;
  /** Profiles by user id. A missing profile is still being loaded. */
  readonly profiles: StoreApi<ReadonlyMap<string, PersonProfile>>;
  /** The ids of sessions whose pointers the review mode already shows. */
  readonly reviewing: StoreApi<ReadonlySet<string>>;
  show(presence: CollaborationPresence): void;
  /** Returns the session id of this window, or null without a connection. */
  ownSession(): string | null;
}

/**
 * Guests choose their names, and could otherwise pass for a member. Returns undefined while the profile of a member is being
 * loaded.
 */
export function participantName(
  { actorUserId, guestName }: CollaborationParticipant,
  profiles: ReadonlyMap<string, PersonProfile>,
): string | undefined {
  return guestName ? i18n.t('canvas:people.guest', { name: guestName }) : profiles.get(actorUserId)?.name;
}

/** These colors are dark enough for white text and easy to tell apart. */
const COLORS = ['#b5532f', '#2f7685', '#7a4fa3', '#3b7a4f', '#94691c', '#3d62b3', '#a83f65', '#5f6626'] as const;

/** Returns the same color for a user on every computer. */
export function userColorOf(userId: string): string {
  const sum = [...userId].reduce((total, letter) => (total * 31 + letter.charCodeAt(0)) % 9_973, 7);
  return COLORS[sum % COLORS.length] ?? COLORS[0];
}

export type OwnPresence = ReturnType<typeof createOwnPresence>;

export const NO_PRESENCE: CollaborationPresence = { cursor: null, selection: [], drag: null };
/** Other users see the last position of a drag for this time, until the edit arrives. */
const RELEASED_DRAG_MS = 2_000;

/** Combines the separate updates of the canvas into one presence object. */
export function createOwnPresence({ show }: Pick<BoardPeople, 'show'>) {
  let presence = NO_PRESENCE;
  let releaseTimer: ReturnType<typeof setTimeout> | undefined;
  const change = (next: Partial<CollaborationPresence>) => {
    presence = { ...presence, ...next };
    show(presence);
  };
  return {
    point: (cursor: Point | null) => change({ cursor }),
    select: (nodeIds: Iterable<string>) => change({ selection: [...nodeIds].slice(0, MAX_SELECTED) }),
    drag(drag: LiveDragState | null): void {
      clearTimeout(releaseTimer);
      change({ drag });
      if (drag?.released) releaseTimer = setTimeout(() => change({ drag: null }), RELEASED_DRAG_MS);
    },
    /** Call this when the board is no longer visible. Otherwise, the pointer would stay on the screens of the others. */
    leave(): void {
      clearTimeout(releaseTimer);
      change(NO_PRESENCE);
    },
  };
}

/** The server rejects a longer selection. */
const MAX_SELECTED = 200;
