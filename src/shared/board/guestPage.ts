/** What the page behind a guest link and its server say to each other. */
import type { PublicBoardLinkKind } from '../channels/publicBoardLink.ts';

export const GUEST_ROUTES = {
  open: '/api/board-links/open',
  socket: '/api/board-links/socket',
  pictures: '/api/board-links/pictures/',
} as const;

/** The first part of a link's address; the token follows. */
export const GUEST_LINK_PATHS: Readonly<Record<string, PublicBoardLinkKind>> = { v: 'view', g: 'edit' };

export interface GuestOpeningRequest {
  /** From the address of the link. */
  token: string;
  /** From an earlier answer. The page then opens without asking again. */
  ticket?: string;
  password?: string;
  name?: string;
}

export type GuestQuestion = 'password' | 'name';

export interface OpenedGuestBoard {
  status: 'open';
  /** Allows nothing but this board and its pictures. */
  ticket: string;
  kind: PublicBoardLinkKind;
  boardId: string;
  canvasId: string;
  /** Of the board. */
  title: string;
  /** Null for those who only look. */
  guest: { id: string; name: string } | null;
}

export type GuestOpening =
  | OpenedGuestBoard
  /** `problem` says why the last answers did not open the board. */
  | { status: 'asks'; questions: readonly GuestQuestion[]; problem: 'password' | 'attempts' | null }
  /** "paused": the project is not shared at the moment. "full": as many guests as allowed are on the board. */
  | { status: 'closed'; reason: 'missing' | 'expired' | 'revoked' | 'paused' | 'full' };
