/** The VR builder: tours on this computer, their copies in the cloud, and their files. */
import type { TourId } from '../ids.ts';
import type {
  VrDroppedGlobalOptionSet,
  VrFloorplanImageRef,
  VrImageRef,
  VrMediaAssetRef,
  VrProject,
  VrScene,
} from '../vr/model.ts';
import type { VrTextLanguage } from '../vr/newTour.ts';
import type { Call } from './form.ts';

/** `error` is a code, or a system error message. */
export interface VrFailure {
  success: false;
  error: string;
}

export type VrReply<Payload extends object> = ({ success: true } & Payload) | VrFailure;

/** A tour in the list of projects. */
export interface VrProjectListEntry {
  id: string;
  title: string;
  /** Load the image with `vr-builder:get-asset-url`. */
  thumbnailAssetId: string | null;
  updatedAt: string | null;
  createdAt: string | null;
  sceneCount: number;
  status: string;
  /** The revision of the cloud copy that this computer last loaded or saved. */
  cloudRevision?: number;
  /** True if the tour was changed here and elsewhere. The user chooses a version after opening it. */
  hasConflict?: boolean;
}

/** A tour of a team. Open it with `organizationId` and `projectId`. */
export interface VrTeamProjectListEntry extends VrProjectListEntry {
  organizationId: string;
  projectId: TourId;
  /** The person who is currently editing the tour. */
  editor: VrSourceEditor | null;
}

export interface VrSourceEditor {
  userId: string;
  displayName: string | null;
  email: string | null;
}

/** The sync state of the open tour. */
export interface VrSourceStatus {
  projectId: TourId;
  /** The revision of the cloud copy that was last loaded or saved. */
  revision: number;
  /** True if the tour can't be saved. `error` contains the reason, unless somebody else is simply editing it. */
  readOnly: boolean;
  /** True if there are changes that haven't been saved in the cloud yet. */
  dirty: boolean;
  saving: boolean;
  error: string | null;
}

export interface VrTeamSourceStatus extends VrSourceStatus {
  /** When the edit lease expires. */
  expiresAt: string | null;
  /** The uploaded files of a running save. Null if no files are being uploaded. */
  transfer: { completed: number; total: number } | null;
  /** The person who has the edit lease, if it is somebody else. */
  editor: VrSourceEditor | null;
}

export type VrPersonalSourceStatus = VrSourceStatus;

/** Responses about a tour with a cloud copy also contain its sync state. */
type WithStatus<Payload extends object> = Payload & Partial<VrTeamSourceStatus>;

interface OfVrProject {
  projectId: TourId;
}

export interface VrPublishRequest extends OfVrProject {
  mode: 'new' | 'republish';
  months: number;
  slug: string;
  /** True if the page is paused. It stays paused after an update, and a window that follows the update must say so. */
  isPaused?: boolean;
}

/** A file as bytes, or the path that a dialog of this program has returned. */
type VrFileInput = { fileBytesOrPath: string | Uint8Array; fileName?: string };

export type VrMediaKind = 'image' | 'video' | 'audio' | 'floorplan';

interface StoredMedia {
  kind: VrMediaKind;
  mediaType: 'image' | 'video' | 'audio';
}

export interface VrImportedMedia extends VrMediaAssetRef, StoredMedia {}

export interface VrImportedFloorplan extends VrFloorplanImageRef, StoredMedia {
  originalWidth: number;
  originalHeight: number;
  downscaled: boolean;
}

interface VrPixelSize {
  width: number;
  height: number;
}

export interface VrFloorplanResize {
  /** True if the image was reduced, because it was larger than the limit for floor plans. */
  resized: boolean;
  originalDimensions: VrPixelSize;
  resultDimensions: VrPixelSize;
  floorplanResize: VrPixelSize & { resized: boolean; originalWidth: number; originalHeight: number; maxEdge: number };
}

/** The user has closed the dialog or canceled the operation. */
interface Canceled {
  canceled: true;
}

/** With `gcCleanupDeferred`, unused files of the tour will be deleted at a later start. */
type Written<Payload extends object> = Payload & { gcCleanupDeferred: boolean };

export interface VrBuilderCalls {
  'vr-builder:open-window': Call<
    undefined,
    { ok: true; reused: boolean } | { ok: false; error: string } | (VrFailure & { ok?: undefined })
  >;
  /**
   * Without `persist`, the tour isn't stored until it is first saved. Visitors see some of its texts, such as those of
   * the form, which are in the given language, or in Korean.
   */
  'vr-builder:create-project': Call<
    { title: string; language?: VrTextLanguage; persist?: boolean; organizationId?: string },
    VrReply<WithStatus<{ project: VrProject }>>
  >;
  /**
   * Opens a tour in the builder, after saving the previous one to the cloud. With `background`, the tour is only read.
   * With `discardLocalChanges`, local changes that can't be saved are replaced by the team's copy.
   */
  'vr-builder:load-project': Call<
    OfVrProject & {
      background?: boolean;
      organizationId?: string;
      readOnly?: boolean;
      discardLocalChanges?: boolean;
    },
    VrReply<WithStatus<{ project: VrProject }>>
  >;
  'vr-builder:save-config': Call<{ project: VrProject }, VrReply<Written<{ project: VrProject }>>>;
  /** "reopen" discards local changes of a team's tour, so it needs `discardLocalChanges`. */
  'vr-builder:team-source': Call<
    OfVrProject & {
      action: 'reopen' | 'status' | 'flush' | 'release' | 'heartbeat';
      discardLocalChanges?: boolean;
    },
    VrReply<
      WithStatus<{ project?: VrProject; released?: true; status: Partial<VrTeamSourceStatus> & { released?: true } }>
    >
  >;
  /**
   * `deletedElsewhere` has the titles of tours that were deleted on another computer, although this one had unsent edits
   * of them. These are now in new tours, and only this response names them.
   */
  'vr-builder:list-projects': Call<
    { organizationId?: string } | undefined,
    VrReply<{ projects: (VrProjectListEntry | VrTeamProjectListEntry)[]; deletedElsewhere: string[] }>
  >;
  /** With `checkOnly`, nothing is deleted and the response only shows whether the tour is published. */
  'vr-builder:delete-project': Call<
    OfVrProject & { organizationId?: string; checkOnly?: boolean },
    VrReply<{
      published?: boolean;
      projectId?: TourId;
      deleted?: boolean;
      gcCleanupDeferred?: boolean;
      /** For a team's tour: the id that it had on this computer. */
      localProjectId?: string;
    }>
  >;
  'vr-builder:duplicate-project': Call<
    /** `title` is the title of the copy. */
    OfVrProject & { organizationId?: string; title?: string },
    VrReply<WithStatus<{ project: VrProject; assetCount?: number }>>
  >;
  /** Doesn't change the tour. Add the returned scene to it and save it. */
  'vr-builder:import-panorama': Call<
    OfVrProject & VrFileInput & { sceneId?: string; sceneName?: string; typeId?: string },
    VrReply<{ asset: VrImageRef; scene: VrScene }>
  >;
  /** Adds the types of another tour to the given one and saves it. `typeId` is the first of them. */
  'vr-builder:import-project-as-type': Call<
    { project: VrProject; sourceProjectId: TourId },
    VrReply<
      Written<{ project: VrProject; typeId: string; sceneCount: number; skippedSets: VrDroppedGlobalOptionSet[] }>
    >
  >;
  'vr-builder:import-media': Call<
    OfVrProject & VrFileInput & { kind: VrMediaKind },
    VrReply<{ asset: VrImportedMedia } | ({ asset: VrImportedFloorplan } & VrFloorplanResize)>
  >;
  /**
   * Saves the tour as a ZIP archive that can be viewed in any browser without a network. The user chooses the location.
   */
  'vr-builder:export-zip': Call<
    OfVrProject & { organizationId?: string },
    VrReply<
      | Canceled
      | { filePath: string; size: number; viewerEntryCount: number; assetEntryCount: number; zipLibrary: string }
    >
  >;
  /** `project` is the tour including unsaved changes. */
  'vr-builder:export-vrproj': Call<
    OfVrProject & { organizationId?: string; project?: VrProject },
    VrReply<Canceled | { filePath: string; assetCount: number; size: number }>
  >;
  /** Creates a new tour from a backup that the user chooses. With `organizationId`, it belongs to that team. */
  'vr-builder:import-vrproj': Call<
    { organizationId?: string } | undefined,
    VrReply<
      | Canceled
      | WithStatus<{
          project: VrProject;
          projectId: TourId;
          sourceFilePath: string;
          assetCount: number;
          stagingCleanupDeferred?: boolean;
        }>
    >
  >;
  /** Returns the content of the file. Create an object URL for it, and revoke the URL when it is no longer shown. */
  'vr-builder:get-asset-url': Call<
    { assetId: string } | string,
    VrReply<{
      assetId: string;
      /** The extension with its dot. */
      ext: string | null;
      mimeType: string;
      contentType: string;
      size: number;
      buffer: Uint8Array;
    }>
  >;
  'vr-builder:publish-v2-capability': Call<undefined, VrPublishReply<Omit<VrPublishCapability, 'success'>>>;
  /**
   * Publishes the current state of the tour. The progress is reported by `publish-v2-progress`. With `follow`, only
   * reports the progress and the result of a publication that was started by a window that has closed since.
   */
  'vr-builder:publish-v2-start': Call<
    VrPublishRequest & { follow?: boolean },
    VrPublishReply<VrPublishResult> & { personalSourceSession?: VrPersonalSourceSession }
  >;
  /** Returns true if there was something to cancel. The result is returned by the start request. */
  'vr-builder:publish-v2-cancel': Call<OfVrProject, VrPublishReply<{ cancelRequested: boolean }>>;
  /**
   * Returns whether a publication was interrupted. No other one can start until it is completed or abandoned. `running`
   * is the publication that is running now. With `isRecovering`, the interrupted one is already being completed, and
   * `publish-v2-recover` reports its progress and result.
   */
  'vr-builder:publish-v2-pending': Call<
    undefined,
    VrPublishReply<{ pending: boolean; isRecovering?: boolean; running?: VrPublishRequest }>
  >;
  'vr-builder:publish-v2-recover': Call<
    { discard?: boolean } | undefined,
    VrPublishReply<{ results: VrPublishResult[] }>
  >;
  /** Without an argument, returns the pages of the owner of the open tour. */
  'vr-builder:publish-v2-list': Call<
    { organizationId: string | null; publishId?: string } | null | undefined,
    VrPublishReply<{ items: VrPublishedPage[]; publicOrigin: string }>
  >;
  'vr-builder:publish-v2-status': Call<OfVrProject, VrPublishReply<{ publish: VrPublishedPage | null }>>;
  /** `code` is an error code of `validateSlug`, or shows who already uses the slug. */
  'vr-builder:publish-v2-slug': Call<
    OfVrProject & { slug: string },
    VrPublishReply<{ slug: string; available: boolean; mode: 'new' | 'republish' | null; code: string | null }>
  >;
  /** Sets the six-digit password for the report of the page. */
  'vr-builder:publish-v2-report-password': Call<OfVrPage & { password: string }, VrPublishReply<OfVrPage>>;
  'vr-builder:publish-v2-report-access-code': Call<OfVrPage, VrPublishReply<{ accessCode: string }>>;
  'vr-builder:publish-v2-visibility': Call<OfVrPage & { paused: boolean }, VrPublishReply<{ paused: boolean }>>;
  'vr-builder:publish-v2-report-disable': Call<OfVrPage, VrPublishReply<OfVrPage>>;
  'vr-builder:publish-v2-report-stats-reset': Call<
    OfVrPage & { password: string },
    VrPublishReply<{ slug: string; reportStatsReset: true }>
  >;
  /** Can also be called by the main window. Returns the pages of the user or of a team. */
  'vr-builder:published-pages': Call<{ organizationId?: string }, VrReply<{ pages: VrPublishedPage[] }>>;
}

/** What would be canceled if the window closed now. */
export interface VrUnfinishedWork {
  /** Number of files that are still being imported. */
  files: number;
  /** Includes backups and restores. */
  isExporting: boolean;
  /** Continues without the builder window, but not without the main window. */
  isPublishing: boolean;
}

export interface VrBuilderMessages {
  /** `success` is true only if everything has been saved. */
  'vr-builder:flush-autosave-response': {
    requestId: string;
    success: boolean;
    error?: string;
    unfinished?: VrUnfinishedWork;
  };
  /** Cancels all exports, backups and restores of this window. */
  'vr-builder:export-cancel': undefined;
}

/** `code` is one of a fixed list. Errors before the publication starts have an `error`, as in other calls. */
export type VrPublishReply<Payload extends object> = ({ success: true } & Payload) | VrPublishFailure;

export interface VrPublishFailure {
  success: false;
  code?: string;
  error?: string;
}

export interface VrPublishCapability {
  success: true;
  enabled: boolean;
  createEnabled: boolean;
  managementEnabled: boolean;
  updateEnabled: boolean;
}

export interface VrPublishResult {
  success: true;
  status: 'completed';
  operationId: string;
  publishId: string;
  /** Null if the publication was completed later. */
  publishUrl: string | null;
}

/** The cloud copy that was created when the tour was first published. */
export interface VrPersonalSourceSession {
  projectId: TourId;
  source: VrProject['personalSource'];
  status: VrPersonalSourceStatus;
}

/** `organizationId` is set for a page of a team and null or missing for the user's own. */
interface OfVrPage {
  slug: string;
  organizationId?: string | null;
}

export interface VrPublishedPage {
  id: string;
  /** The id of the tour on this computer. */
  projectId: TourId;
  /** For pages of a team: the id of the tour in that team. */
  sourceProjectId?: TourId;
  organizationId?: string;
  slug: string;
  title: string;
  url: string;
  reportUrl: string;
  status: 'active' | 'expired';
  publishedAt: string;
  expiresAt: string;
  /** When the content of the expired page was deleted. */
  gcAt: string | null;
  paused: boolean;
  reportEnabled: boolean;
  visits: number;
  /** The number of inquiries from visitors. */
  leads: number;
}

export interface VrPublishProgress {
  stage: 'preparing' | 'uploading' | 'finalizing' | 'completed' | 'recovering';
  percent: number;
  completed: number;
  total: number;
}

export interface VrBuilderEvents {
  'vr-builder:publish-v2-progress': VrPublishProgress;
  /** The progress of an export, backup or restore in bytes. */
  'vr-builder:export-progress': { completed: number; total: number };
  /** The window stays open until the page has responded. */
  'vr-builder:flush-autosave-request': { requestId: string; reason: 'before-quit' };
}
