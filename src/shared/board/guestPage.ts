/** The requests and responses between the page for guest links and its server. */
import type { PublicBoardLinkKind } from '../channels/publicBoardLink.ts';

export const GUEST_ROUTES = {
  open: '/api/board-links/open',
  socket: '/api/board-links/socket',
  pictures: '/api/board-links/pictures/',
} as const;

/** The first part of a link's path. The token follows it. */
export const GUEST_LINK_PATHS: Readonly<Record<string, PublicBoardLinkKind>> = { v: 'view', g: 'edit' };

export interface GuestOpeningRequest {
  /** From the address of the link. */
  token: string;
  /** From an earlier response. With a valid ticket, the page opens without asking again. */
  ticket?: string;
  password?: string;
  name?: string;
}

export type GuestQuestion = 'password' | 'name';

export interface OpenedGuestBoard {
  status: 'open';
  /** Allows access to this board and its images only. */
  ticket: string;
  kind: PublicBoardLinkKind;
  boardId: string;
  canvasId: string;
  /** The title of the board. */
  title: string;
  /** Null for guests who can only view the board. */
  guest: { id: string; name: string } | null;
}

export type GuestOpening =
  | OpenedGuestBoard
  /** `problem` is the reason why the previous input was rejected. */
  | { status: 'asks'; questions: readonly GuestQuestion[]; problem: 'password' | 'attempts' | null }
  /**
   * "paused" means that the project isn't shared at the moment, "full" that the maximum number of guests is on the
   * board.
   */
  | { status: 'closed'; reason: 'missing' | 'expired' | 'revoked' | 'paused' | 'full' };
