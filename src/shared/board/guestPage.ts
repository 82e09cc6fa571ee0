/** The requests and responses between the page for guest links and its server. */

import type { PublicBoardLinkKind } from '../channels/publicBoardLink.ts';
import type { DrawnPage } from '../drawing/drawingDocument.ts';
import type { BoardId, ProjectId } from '../ids.ts';
import type { OfficeFileKind } from '../office/officeFiles.ts';
import type { ExcerptCell } from '../office/sheetExcerpt.ts';
import type { ExcerptLine } from '../pages/pageExcerpt.ts';

export const GUEST_ROUTES = {
  open: '/api/board-links/open',
  socket: '/api/board-links/socket',
  pictures: '/api/board-links/pictures/',
  videos: '/api/board-links/videos/',
  /** The id of a document follows. */
  previews: '/api/board-links/previews/',
  members: '/api/board-links/members',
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
  /** Allows access only to this board, its images and previews of its documents. */
  ticket: string;
  kind: PublicBoardLinkKind;
  boardId: ProjectId;
  canvasId: BoardId;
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
  | { status: 'closed'; reason: 'missing' | 'deleted' | 'expired' | 'revoked' | 'paused' | 'full' };

/** A member who has the project open. */
export interface GuestBoardMember {
  userId: string;
  name: string;
}

/** What the card of a document shows. Guests get nothing else of the document. */
export type GuestPreview =
  | { kind: 'page'; icon: string | null; lines: readonly ExcerptLine[] }
  | { kind: 'sheet'; rows: readonly (readonly ExcerptCell[])[] }
  /** `image` is a data URL of the first page. Null if the program could not create it. */
  | { kind: 'office'; fileKind: OfficeFileKind; image: string | null }
  | {
      kind: 'slides';
      pageCount: number;
      /** The first page that is not hidden. Null if all are. */
      page: DrawnPage | null;
      /** The asset of each image on the page, by the id that the page uses. */
      images: Readonly<Record<string, string>>;
    };
