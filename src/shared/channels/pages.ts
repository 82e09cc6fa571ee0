/** The block pages of boards. They live on the server alone and are edited by one window at a time. */
import type { PageBlock } from '../pages/pageBlocks.ts';
import type { EstimateBusinessProfile } from '../pages/pageEstimateContract.ts';
import type { Call } from './form.ts';

export interface PageRecord {
  id: string;
  /** Null on a page of a team. */
  userId: string | null;
  scopeType: 'personal' | 'team';
  boardId: string;
  title: string;
  icon: string | null;
  /** Empty where `contentLoaded` is false: such a record must never be saved. */
  content: readonly PageBlock[];
  contentLoaded: boolean;
  sortOrder: number;
  /** Rises by one with every save of the content, which names the revision that it was made from. */
  revision: number;
  lastMutationId: string | null;
  createdAt: string | null;
  updatedAt: string | null;
  deletedAt: string | null;
}

/** What a window learns of the right to edit a page; what proves it stays in the main process. */
export interface PublicEditLease {
  success: boolean;
  granted: boolean;
  /** Somebody else edits, or this account does in another window. */
  locked: boolean;
  heldByCurrentUser: boolean;
  generation: number | null;
  expiresAt: string | null;
  error: string | null;
  /** There while the page is locked; only `pages:edit-status` finds out who it is. */
  holderProfile?: PageEditorProfile | null;
}

export interface PageEditorProfile {
  displayName: string | null;
  email: string | null;
  avatarDataUrl: string | null;
}

/** `error` is a code, or the words of the server where it failed. */
export interface PageFailure {
  success: false;
  error: string;
  /** What stands now, where the failed change left the page changed all the same. */
  page?: PageRecord;
  recoveryRevisionAdvanced?: boolean;
}

/** A page that was written elsewhere and has no card on its board yet. */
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
  /** Year, month and day in eight digits. */
  photoDate: string;
}

type PageAnswer<Success> = ({ success: true } & Success) | PageFailure;
type OfPage = { pageId: string };
type OfBoard = { boardId: string };
/** `cardRemoved`: somebody took the card off again, instead of saving the board with it. */
type Placed = OfBoard & { cardRemoved?: boolean };
type ProfileAnswer<Profile> = PageAnswer<{ userId: string; profile: Profile }>;

export interface PagesCalls {
  /** Into pages of teams; other pages take their pictures from `asset:save`. */
  /**
   * Stores an image for a page of a team; the window must hold the page's edit lease. Show it as any page image, and save
   * the page: until then only this account can read it.
   */
  'pages:upload-image': Call<
    { pageId: string; bytes: Uint8Array; mimeType: string; expectedUserId: string },
    { success: true; assetId: string } | PageFailure
  >;
  'pages:list': Call<OfBoard, PageAnswer<{ pages: readonly PageRecord[] }>>;
  /** Of up to 30 boards, the newest change first; only ids, titles, icons and times say anything. */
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
  /** Null for a page that is deleted or not to be seen. */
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
  'pages:mobile-photo-pending': Call<OfBoard & { canvasId: string }, PageAnswer<{ photos: readonly PendingPhoto[] }>>;
  'pages:mobile-photo-mark-placed': Call<Placed & { photoIds: readonly string[] }, PageAnswer<{ placed: number }>>;
  /** Leaves an uploaded photo for a board. Whoever opens the board next places it. */
  'pages:mobile-photo-send': Call<
    OfBoard & { canvasId: string; expectedUserId: string; photo: PendingPhoto },
    PageAnswer<{ id: string }>
  >;
  /** The account's own company, for new estimates; null until it is saved. */
  'pages:get-business-profile': Call<undefined, ProfileAnswer<EstimateBusinessProfile | null>>;
  'pages:save-business-profile': Call<{ supplier: EstimateBusinessProfile }, ProfileAnswer<EstimateBusinessProfile>>;
}
