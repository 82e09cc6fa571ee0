/** The account's library on this computer, its window, and the way of its items to the board of the main window. */
import type {
  LibraryAssetType,
  LibraryFolder,
  LibraryItem,
  LibraryItemCounts,
  LibraryItemPage,
} from '../library/libraryRecords.ts';
import type { Call, Refusal } from './form.ts';
import type { OfAccount } from './projectAnswers.ts';

type Failure<Code extends string = string> = { success: false; error?: Code };

/** Whether the server knows that the asset is still needed. The library works without it. */
export interface LibraryReferenceAnswer {
  ok: boolean;
  skipped?: boolean | undefined;
  reason?: string | undefined;
}

type Written = { success: true; assetReferences: LibraryReferenceAnswer };

export interface ListLibraryItems {
  /** Without one every folder is listed together; `FAVORITES` is one as well. */
  folderId?: string | null;
  favoritesOnly?: boolean;
  search?: string;
  filterType?: 'all' | LibraryAssetType;
  sortBy?: 'newest' | 'oldest' | 'name' | 'favorites';
  limit?: number;
  offset?: number;
}

export type NewLibraryItem = Pick<LibraryItem, 'id' | 'name'> & Partial<LibraryItem> & { path?: string | null };

export interface SaveLibraryItem extends OfAccount {
  item: NewLibraryItem;
  /** Of the file to keep. Without it the account's own copy of the asset is taken. */
  srcAssetPath?: string | null;
  /** PNG. */
  thumbnailBuffer?: Uint8Array | null;
}

export type SaveLibraryItemAnswer =
  Written | { success: false; duplicate?: true; reason?: 'unsupported_type' | 'asset_unavailable'; error?: string };

export interface LibraryFile {
  success: true;
  filePath: string;
  url: string;
  ext: string;
  mimeType: string;
  contentType: string;
  size: number;
  buffer?: Uint8Array;
}

export interface ImportedLibraryAsset {
  success: true;
  assetId: string;
  assetObjectId: string;
  createdRemoteAsset: boolean;
  mimeType: string;
  width?: number;
  height?: number;
  dataUrl?: string;
}

export interface ReadLibraryAsset extends OfAccount {
  assetId: string;
  fileExt?: string | null;
  returnBuffer?: boolean;
  /** Makes it one of the account's stored assets. Needs `expectedUserId` and the page's scope. */
  importToBoard?: boolean;
  expectedAccountScope?: { userId: string | null } | null;
}

export interface SendToBoard {
  id: string;
  /** Named by the asking page, which then hears how it went on "library:add-to-canvas-result". */
  boardTransferRequestId?: string;
  _openInThreeDGenerator?: boolean;
  _suppressSystemToast?: boolean;
}

export type LibraryItemForBoard = LibraryItem & Partial<Omit<SendToBoard, 'id'>>;

export interface BoardCanvasTransferResult {
  requestId: string;
  success: boolean;
  assetId?: string;
  error?: string;
}

export type LibraryProjectKind = 'personal' | 'shared' | 'team';

export interface LibraryProjectLink {
  projectId: string;
  boardId: string;
  kind: LibraryProjectKind;
}

export interface ProjectCatalogRow {
  /** Of the board row; `projectId` is that of its folder. */
  id: string;
  projectId: string;
  kind: LibraryProjectKind;
  name: string;
  folderName: string;
  organizationName: string;
  editedAt: number;
  shareRole: 'editor' | 'viewer' | '';
  teamRole: 'owner' | 'admin' | 'editor' | 'viewer' | '';
}

export type LibraryTab = 'projectMaterials';

export type PageDocumentAction = 'open' | 'pdf';

interface DocumentRefusal<Code extends string> {
  success: false;
  error: Code;
}

interface SlidePlace {
  space: 'personal' | 'team';
  boardId: string;
  title?: string;
}

export type OpenSlideDocument =
  /** "check" opens no window: it only says whether the slides are free. */
  | (SlidePlace & { documentId: string; action?: 'check' })
  /** Makes slides of a file in the library. */
  | (SlidePlace & { action: 'library'; libraryItemId: string; fileName: string });

/** Calls are rejected with "not_authenticated", "not_found" or "not_authorized". */
export interface LibraryCalls {
  'open-library-window': Call<
    { tab?: LibraryTab } | undefined,
    { ok: true; prewarmed: boolean } | Refusal<'not_authenticated'>
  >;
  'library:get-all': Call<
    void,
    { folders: LibraryFolder[]; items: LibraryItem[]; assetReferences: LibraryReferenceAnswer }
  >;
  'library:list-folders': Call<void, { folders: LibraryFolder[] }>;
  'library:list-items': Call<ListLibraryItems | undefined, LibraryItemPage>;
  'library:item-counts': Call<void, LibraryItemCounts>;
  'library:save-item': Call<SaveLibraryItem, SaveLibraryItemAnswer>;
  'library:add-folder': Call<LibraryFolder, { success: true }>;
  'library:rename-folder': Call<{ id: string; name: string }, { success: true }>;
  'library:rename-item': Call<{ id: string; name: string }, { success: true }>;
  /** What lies in the folder stays, outside of folders. */
  'library:delete-folder': Call<string, { success: true }>;
  'library:delete-item': Call<string, Written>;
  'library:move-item': Call<{ itemId: string; folderId: string | null }, { success: true }>;
  /** Whether it was handed over; how it went on the board comes as an event. */
  'library:send-to-board': Call<SendToBoard, { success: true; requestId?: string } | Failure>;
  'library:write-temp-glb': Call<{ assetId: string; buffer: Uint8Array }, string | null>;
  'library:set-favorite': Call<{ itemId: string; value: boolean }, { success: true }>;
  'library:read-thumb': Call<string | { itemId: string; returnBuffer?: boolean }, LibraryFile | Failure>;
  'library:get-asset-path': Call<string, { success: true; filePath: string; ext: string } | Failure>;
  'library:read-asset': Call<ReadLibraryAsset, LibraryFile | ImportedLibraryAsset | Failure>;
  'library:export-item': Call<
    { assetId: string; fileExt?: string | null; defaultName?: string | null },
    { saved: true; filePath: string; fileName: string } | { saved: false } | Failure
  >;
  'library:scan-broken-items': Call<void, { brokenIds: string[]; count: number; totalCount: number }>;
  'library:download-online-item': Call<
    { item: NewLibraryItem; thumbnailBuffer?: Uint8Array | null },
    SaveLibraryItemAnswer
  >;
  'library:open-project': Call<LibraryProjectLink, { success: true } | Failure>;
  'library:open-page-document': Call<
    { boardId: string; pageId: string; action?: PageDocumentAction; title?: string },
    { success: true; reused: boolean } | DocumentRefusal<'auth_required' | 'invalid_page'>
  >;
  /** From the window of a page. Returns what somebody wanted while it was loading. */
  'library:page-document-ready': Call<void, { action: PageDocumentAction | null }>;
  'library:open-slide-document': Call<
    OpenSlideDocument,
    | { success: true; reused: boolean }
    | { success: true; free: true }
    | DocumentRefusal<'auth_required' | 'invalid_slide' | 'open_elsewhere' | 'open_here'>
  >;
  /** From a document window that has saved its document. */
  'library:close-document': Call<void, void>;
  'library:project-catalog': Call<void, { success: true; userId: string; rows: ProjectCatalogRow[] } | Failure>;
  'library:take-pending-tab': Call<void, LibraryTab | null>;
}

export interface LibraryMessages {
  'library:add-to-canvas-result': BoardCanvasTransferResult | { requestId: string; started: true };
  'library:project-catalog-reply': { requestId: string; userId: string | null; rows: ProjectCatalogRow[] };
}

export interface LibraryEvents {
  'library:data-changed': undefined;
  'library:add-to-canvas': LibraryItemForBoard;
  'library:add-to-canvas-result': BoardCanvasTransferResult;
  'library:open-project-request': LibraryProjectLink;
  'library:page-document-action': { action: PageDocumentAction };
  'library:document-close-request': undefined;
  'library:project-catalog-request': { requestId: string };
  'library:select-tab': { tab: LibraryTab };
}
