import type { BoardId, ProjectId } from '../ids.ts';
import type { Call } from './form.ts';
import type { OfAccountScope, OfKnownAccount } from './projectAnswers.ts';

/** With a "view" link, guests can only look at a board. With an "edit" link, they can edit it. */
export type PublicBoardLinkKind = 'view' | 'edit';

/** How long a link is valid, and by how much it can be extended. */
export const PUBLIC_BOARD_LINK_DAYS = [1, 7, 30] as const;
export type PublicBoardLinkDays = (typeof PUBLIC_BOARD_LINK_DAYS)[number];

export const MAX_PUBLIC_BOARD_LINK_GUESTS = 20;
export const MAX_PUBLIC_BOARD_LINK_LABEL = 40;
export const PUBLIC_BOARD_LINK_PASSWORD = { min: 6, max: 32 } as const;

export interface PublicBoardLink {
  id: string;
  kind: PublicBoardLinkKind;
  label: string;
  url: string;
  expiresAt: string;
  expired: boolean;
  /** Null if the link has no limit of its own. */
  maxGuests: number | null;
  passwordSet: boolean;
  createdAt: string;
}

/** The links of one board of a project. */
export interface PublicBoardLinkCanvas {
  canvasId: BoardId;
  name: string;
  /** Whether the board's simple view link is on. It has no other settings. */
  enabled: boolean;
  url: string | null;
  links: readonly PublicBoardLink[];
}

export interface PublicBoardLinkState {
  success: true;
  scope: 'personal' | 'team';
  edit: { allowed: true; reason: null } | { allowed: false; reason: 'disabled' | 'sharing_required' };
  canvases: readonly PublicBoardLinkCanvas[];
}

export interface PublicBoardLinkSwitchReceipt {
  success: true;
  enabled: boolean;
  url: string | null;
}

/** A board that has valid links. */
export interface PublicBoardLinkBoardEntry {
  boardId: ProjectId;
  canvasId: BoardId;
  name: string;
  viewLinks: number;
  editLinks: number;
}

export interface PublicBoardLinkFailure {
  success: false;
  error: string;
}

/** The guests who are on a board now. Links without guests are left out. */
export interface GuestLinkPresence {
  success: true;
  presenceKnown: boolean;
  links: readonly { linkId: string; count: number; names: readonly string[] }[];
}

export interface GuestPresenceFailure {
  success: false;
  source: 'guest-link-presence' | 'account-mismatch';
  error: string;
}

type LinkCall<Input, Result> = Call<OfAccountScope & Input, Result | PublicBoardLinkFailure>;
interface OfBoard {
  boardId: ProjectId;
}
interface OfCanvas extends OfBoard {
  canvasId: BoardId;
}
interface OfLink extends OfBoard {
  linkId: string;
}

export interface PublicBoardLinkCalls {
  'public-board-link:state': LinkCall<OfBoard, PublicBoardLinkState>;
  'public-board-link:list': LinkCall<object, { success: true; boards: readonly PublicBoardLinkBoardEntry[] }>;
  'public-board-link:enable': LinkCall<OfCanvas, PublicBoardLinkSwitchReceipt>;
  'public-board-link:disable': LinkCall<OfCanvas, PublicBoardLinkSwitchReceipt>;
  'public-board-link:create': LinkCall<
    OfCanvas & {
      kind: PublicBoardLinkKind;
      label?: string;
      days?: PublicBoardLinkDays;
      /** For edit links only. */
      maxGuests?: number;
      password?: string;
    },
    { success: true; link: PublicBoardLink }
  >;
  /** Needs at least one change. A `password` of null removes the link's password. */
  'public-board-link:update': LinkCall<
    OfLink & { label?: string; extendDays?: PublicBoardLinkDays; maxGuests?: number; password?: string | null },
    { success: true; link: PublicBoardLink }
  >;
  'public-board-link:revoke': LinkCall<OfLink, { success: true }>;
  'public-board-link:guest-presence': Call<OfKnownAccount & OfBoard, GuestLinkPresence | GuestPresenceFailure>;
}
