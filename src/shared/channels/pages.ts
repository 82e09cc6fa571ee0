/** The page documents of boards. They are stored on the server only, and only one window can edit a page at a time. */
import type { BoardId, ProjectId } from '../ids.ts';
import type { PageBlock } from '../pages/pageBlocks.ts';
import type { EstimateBusinessProfile } from '../pages/pageEstimateContract.ts';
import type { Call } from './form.ts';

export interface PageRecord {
  id: string;
  /** Null for a page of a team. */
  userId: string | null;
  scopeType: 'personal' | 'team';
  boardId: ProjectId;
  title: string;
  icon: string | null;
  /** Empty if `contentLoaded` is false. Such a record must never be saved. */
  content: readonly PageBlock[];
  contentLoaded: boolean;
  sortOrder: number;
  /** Increases by one with every save. Each save must contain the revision on which it is based. */
  revision: number;
  lastMutationId: string | null;
  createdAt: string | null;
  updatedAt: string | null;
  deletedAt: string | null;
}

/** The window's permission to edit a page. The token of the lease stays in the main process. */
export interface PublicEditLease {
  success: boolean;
  granted: boolean;
  /** True if somebody else is editing the page, or the same account in another window. */
  locked: boolean;
  heldByCurrentUser: boolean;
  generation: number | null;
  expiresAt: string | null;
  error: string | null;
  /** Set while the page is locked. Only `pages:edit-status` returns the person's profile. */
  holderProfile?: PageEditorProfile | null;
}

export interface PageEditorProfile {
  displayName: string | null;
  email: string | null;
  avatarDataUrl: string | null;
}

/** `error` is a code, or the message of the server. */
export interface PageFailure {
  success: false;
  error: string;
  /** The current page, if the failed change has modified it anyway. */
  page?: PageRecord;
  recoveryRevisionAdvanced?: boolean;
}

/** A page that was created elsewhere and has no card on its board yet. */
export interface PendingNote {
  id: string;
  title: string;
}

export interface PendingPhoto {
  id: string;
  assetId: string;
  mimeType: string;
  width: number | null;
  height: number | null;
  fileName: string;
  /** The date as YYYYMMDD. */
  photoDate: string;
}

type PageAnswer<Success> = ({ success: true } & Success) | PageFailure;
type OfPage = { pageId: string };
type OfBoard = { boardId: ProjectId };
/** With `cardRemoved`, the card was deleted before the board was saved with it. */
type Placed = OfBoard & { cardRemoved?: boolean };
type ProfileAnswer<Profile> = PageAnswer<{ userId: string; profile: Profile }>;

export interface PagesCalls {
  /**
   * Saves an image for a page of a team. Images for other pages are saved with `asset:save`. The window must hold the
   * page's edit lease. Save the page afterwards: until then, only this account can read the image.
   */
  'pages:upload-image': Call<
    { pageId: string; bytes: Uint8Array; mimeType: string; expectedUserId: string },
    { success: true; assetId: string } | PageFailure
  >;
  'pages:list': Call<OfBoard, PageAnswer<{ pages: readonly PageRecord[] }>>;
  /**
   * Accepts up to 30 boards and returns the most recently changed pages first. The records contain only ids, titles,
   * icons and times.
   */
  'pages:list-recent': Call<{ boardIds: readonly string[] }, PageAnswer<{ pages: readonly PageRecord[] }>>;
  /**
   * The window may edit the new page at once. After a lost answer, repeat the request with the same `pageId` to get the page
   * that it created.
   */
  'pages:create': Call<
    OfBoard & { title?: string; initialContent?: readonly PageBlock[]; pageId?: string },
    PageAnswer<{ page: PageRecord; editLease: PublicEditLease }>
  >;
  'pages:rename': Call<OfPage & { title: string }, PageAnswer<{ page: PageRecord }>>;
  'pages:update-icon': Call<OfPage & { icon: string | null }, PageAnswer<{ page: PageRecord }>>;
  'pages:reorder': Call<OfBoard & { orderedIds: readonly string[] }, PageAnswer<{ pages: readonly PageRecord[] }>>;
  'pages:soft-delete': Call<OfPage, PageAnswer<{ page: PageRecord }>>;
  /** Returns null if the page was deleted or the user has no access. */
  'pages:get': Call<OfPage, PageAnswer<{ page: PageRecord | null }>>;
  'pages:update-content': Call<
    OfPage & { content: readonly PageBlock[]; revision: number },
    PageAnswer<{ page: PageRecord }>
  >;
  'pages:acquire-edit': Call<OfPage, PublicEditLease | PageFailure>;
  'pages:renew-edit': Call<OfPage, PublicEditLease | PageFailure>;
  'pages:release-edit': Call<OfPage, { success: boolean; released: boolean; error: string | null } | PageFailure>;
  'pages:edit-status': Call<OfPage, PublicEditLease | PageFailure>;
  'pages:note-card-pending': Call<OfBoard, PageAnswer<{ notes: readonly PendingNote[] }>>;
  'pages:note-card-mark-placed': Call<Placed & { pageIds: readonly string[] }, PageAnswer<{ placed: number }>>;
  'pages:mobile-photo-pending': Call<OfBoard & { canvasId: BoardId }, PageAnswer<{ photos: readonly PendingPhoto[] }>>;
  'pages:mobile-photo-mark-placed': Call<Placed & { photoIds: readonly string[] }, PageAnswer<{ placed: number }>>;
  /** Leaves an uploaded photo for a board. It is added when somebody opens the board. */
  'pages:mobile-photo-send': Call<
    OfBoard & { canvasId: BoardId; expectedUserId: string; photo: PendingPhoto },
    PageAnswer<{ id: string }>
  >;
  /** The company data of the account for new estimates, or null if none was saved. */
  'pages:get-business-profile': Call<undefined, ProfileAnswer<EstimateBusinessProfile | null>>;
  'pages:save-business-profile': Call<{ supplier: EstimateBusinessProfile }, ProfileAnswer<EstimateBusinessProfile>>;
}
