/** The VR builder: tours on this computer, their copies in the cloud, and the files that they show. */
import type {
  VrDroppedGlobalOptionSet,
  VrFloorplanImageRef,
  VrImageRef,
  VrMediaAssetRef,
  VrProject,
  VrScene,
} from '../vr/model.ts';
import type { Call } from './form.ts';

/** `error` is a code, or the words of the system where it failed. */
export interface VrFailure {
  success: false;
  error: string;
}

export type VrReply<Payload extends object> = ({ success: true } & Payload) | VrFailure;

/** One row of the project list. */
export interface VrProjectListEntry {
  id: string;
  title: string;
  /** Ask for its picture with `vr-builder:get-asset-url`. */
  thumbnailAssetId: string | null;
  updatedAt: string | null;
  createdAt: string | null;
  sceneCount: number;
  status: string;
}

/** The tour of a team, as its organization lists it. Open it with `organizationId` and `projectId`. */
export interface VrTeamProjectListEntry extends VrProjectListEntry {
  organizationId: string;
  projectId: string;
  /** Who is editing it now. */
  editor: VrSourceEditor | null;
}

export interface VrSourceEditor {
  userId: string;
  displayName: string | null;
  email: string | null;
}

/** Sync state of the open tour and its cloud copy. */
export interface VrSourceStatus {
  projectId: string;
  /** Of the cloud copy that the tour was last read from or saved as. */
  revision: number;
  /** Saves are refused. `error` says why, where there is a reason besides somebody else's editing. */
  readOnly: boolean;
  /** There are edits that the cloud copy does not have yet. */
  dirty: boolean;
  saving: boolean;
  error: string | null;
}

export interface VrTeamSourceStatus extends VrSourceStatus {
  /** End of the edit lease. */
  expiresAt: string | null;
  /** Files of the running save; null before and after the uploads. */
  transfer: { completed: number; total: number } | null;
  /** Who holds the edit lease, where somebody else does. */
  editor: VrSourceEditor | null;
}

export type VrPersonalSourceStatus = VrSourceStatus;

/** Answers about a tour that has a cloud copy carry its status beside their own fields. */
type WithStatus<Payload extends object> = Payload & Partial<VrTeamSourceStatus>;

interface OfVrProject {
  projectId: string;
}

/** A file, as its bytes or as the path that a dialog of this program answered. */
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
  /** The picture was larger than plans are kept. */
  resized: boolean;
  originalDimensions: VrPixelSize;
  resultDimensions: VrPixelSize;
  floorplanResize: VrPixelSize & { resized: boolean; originalWidth: number; originalHeight: number; maxEdge: number };
}

/** The user closed the dialog, or stopped the work. */
interface Canceled {
  canceled: true;
}

/** `gcCleanupDeferred`: files that the tour no longer shows are looked for at a later start. */
type Written<Payload extends object> = Payload & { gcCleanupDeferred: boolean };

export interface VrBuilderCalls {
  'vr-builder:open-window': Call<
    undefined,
    { ok: true; reused: boolean } | { ok: false; error: string } | (VrFailure & { ok?: undefined })
  >;
  /** Without `persist` the tour is first written by its first save. */
  'vr-builder:create-project': Call<
    { title: string; persist?: boolean; organizationId?: string },
    VrReply<WithStatus<{ project: VrProject }>>
  >;
  /**
   * Opens a tour in the builder, and first saves the cloud copy of the one that was open. With `background` it is only
   * read. `discardLocalChanges` takes the team's copy in place of edits that can't be saved any more.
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
  /** "reopen" drops the local edits of a team's tour, so it needs `discardLocalChanges`. */
  'vr-builder:team-source': Call<
    OfVrProject & {
      action: 'reopen' | 'status' | 'flush' | 'release' | 'heartbeat';
      discardLocalChanges?: boolean;
    },
    VrReply<
      WithStatus<{ project?: VrProject; released?: true; status: Partial<VrTeamSourceStatus> & { released?: true } }>
    >
  >;
  'vr-builder:list-projects': Call<
    { organizationId?: string } | undefined,
    VrReply<{ projects: (VrProjectListEntry | VrTeamProjectListEntry)[] }>
  >;
  /** With `checkOnly` nothing is deleted: the answer says whether the tour is published now. */
  'vr-builder:delete-project': Call<
    OfVrProject & { organizationId?: string; checkOnly?: boolean },
    VrReply<{
      published?: boolean;
      projectId?: string;
      deleted?: boolean;
      gcCleanupDeferred?: boolean;
      /** Of a team's tour: the id that it had on this computer. */
      localProjectId?: string;
    }>
  >;
  'vr-builder:duplicate-project': Call<
    OfVrProject & { organizationId?: string },
    VrReply<WithStatus<{ project: VrProject; assetCount?: number }>>
  >;
  /** The project is not written: put the scene into it and save. */
  'vr-builder:import-panorama': Call<
    OfVrProject & VrFileInput & { sceneId?: string; sceneName?: string; typeId?: string },
    VrReply<{ asset: VrImageRef; scene: VrScene }>
  >;
  /** Adds another tour as a new type of the given one, and saves it. */
  'vr-builder:import-project-as-type': Call<
    { project: VrProject; sourceProjectId: string },
    VrReply<
      Written<{ project: VrProject; typeId: string; sceneCount: number; skippedSets: VrDroppedGlobalOptionSet[] }>
    >
  >;
  'vr-builder:import-media': Call<
    OfVrProject & VrFileInput & { kind: VrMediaKind },
    VrReply<{ asset: VrImportedMedia } | ({ asset: VrImportedFloorplan } & VrFloorplanResize)>
  >;
  /** Saves the tour as a ZIP archive that any browser shows without a network. The user chooses the place. */
  'vr-builder:export-zip': Call<
    OfVrProject & { organizationId?: string },
    VrReply<
      | Canceled
      | { filePath: string; size: number; viewerEntryCount: number; assetEntryCount: number; zipLibrary: string }
    >
  >;
  /** `project` is the tour with edits that are not saved yet. */
  'vr-builder:export-vrproj': Call<
    OfVrProject & { organizationId?: string; project?: VrProject },
    VrReply<Canceled | { filePath: string; assetCount: number; size: number }>
  >;
  /** Makes a new tour of a backup that the user chooses, for a team with `organizationId`. */
  'vr-builder:import-vrproj': Call<
    { organizationId?: string } | undefined,
    VrReply<
      | Canceled
      | WithStatus<{
          project: VrProject;
          projectId: string;
          sourceFilePath: string;
          assetCount: number;
          stagingCleanupDeferred?: boolean;
        }>
    >
  >;
  /** The bytes themselves: make an address of them, and release it when nothing shows it any more. */
  'vr-builder:get-asset-url': Call<
    { assetId: string } | string,
    VrReply<{
      assetId: string;
      /** With its dot. */
      ext: string | null;
      mimeType: string;
      contentType: string;
      size: number;
      buffer: Uint8Array;
    }>
  >;
  'vr-builder:publish-v2-capability': Call<undefined, VrPublishReply<Omit<VrPublishCapability, 'success'>>>;
  /** Publishes the tour as it is now. Progress comes as `publish-v2-progress`. */
  'vr-builder:publish-v2-start': Call<
    OfVrProject & { mode: 'new' | 'republish'; months: number; slug: string },
    VrPublishReply<VrPublishResult & { personalSourceSession?: VrPersonalSourceSession }>
  >;
  /** True only while there is something to cancel. The answer to the start says what became of it. */
  'vr-builder:publish-v2-cancel': Call<OfVrProject, VrPublishReply<{ cancelRequested: boolean }>>;
  /** Whether a publication was interrupted. Until it is finished or given up, no other can start. */
  'vr-builder:publish-v2-pending': Call<undefined, VrPublishReply<{ pending: boolean }>>;
  'vr-builder:publish-v2-recover': Call<undefined, VrPublishReply<{ results: VrPublishResult[] }>>;
  /** Without a selection, those of whoever owns the open tour. */
  'vr-builder:publish-v2-list': Call<
    { organizationId: string | null; publishId?: string } | null | undefined,
    VrPublishReply<{ items: VrPublishedPage[]; publicOrigin: string }>
  >;
  'vr-builder:publish-v2-status': Call<OfVrProject, VrPublishReply<{ publish: VrPublishedPage | null }>>;
  /** `code` is that of `validateSlug`, or says whose page has the slug. */
  'vr-builder:publish-v2-slug': Call<
    OfVrProject & { slug: string },
    VrPublishReply<{ slug: string; available: boolean; mode: 'new' | 'republish' | null; code: string | null }>
  >;
  /** Six digits, with which the report of the page opens. */
  'vr-builder:publish-v2-report-password': Call<OfVrPage & { password: string }, VrPublishReply<OfVrPage>>;
  'vr-builder:publish-v2-report-access-code': Call<OfVrPage, VrPublishReply<{ accessCode: string }>>;
  'vr-builder:publish-v2-visibility': Call<OfVrPage & { paused: boolean }, VrPublishReply<{ paused: boolean }>>;
  'vr-builder:publish-v2-report-disable': Call<OfVrPage, VrPublishReply<OfVrPage>>;
  'vr-builder:publish-v2-report-stats-reset': Call<
    OfVrPage & { password: string },
    VrPublishReply<{ slug: string; reportStatsReset: true }>
  >;
  /** Also for the main window. Pages of the user, or of a team. */
  'vr-builder:published-pages': Call<{ organizationId?: string }, VrReply<{ pages: VrPublishedPage[] }>>;
}

export interface VrBuilderMessages {
  /** `success` only when everything that the builder had to save is saved. */
  'vr-builder:flush-autosave-response': { requestId: string; success: boolean; error?: string };
  /** Stops the exports, backups and restores of this window. */
  'vr-builder:export-cancel': undefined;
}

/** `code` comes from a fixed list; what failed before the publishing itself has an `error` as everywhere else. */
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
  /** Null for a publication that was finished later. */
  publishUrl: string | null;
}

/** The cloud copy that a tour got with its first publication. */
export interface VrPersonalSourceSession {
  projectId: string;
  source: VrProject['personalSource'];
  status: VrPersonalSourceStatus;
}

/** `organizationId` for a page of a team; null or none for one's own. */
interface OfVrPage {
  slug: string;
  organizationId?: string | null;
}

export interface VrPublishedPage {
  id: string;
  /** The id of the tour on this computer. */
  projectId: string;
  /** For pages of a team: the team's id of the tour. */
  sourceProjectId?: string;
  organizationId?: string;
  slug: string;
  title: string;
  url: string;
  reportUrl: string;
  status: 'active' | 'expired';
  publishedAt: string;
  expiresAt: string;
  /** When the content of the expired page was removed. */
  gcAt: string | null;
  paused: boolean;
  reportEnabled: boolean;
  visits: number;
  /** Requests of visitors. */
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
  /** Of an export, backup or restore, in bytes. */
  'vr-builder:export-progress': { completed: number; total: number };
  /** The window closes once the page has answered; without an answer it stays open. */
  'vr-builder:flush-autosave-request': { requestId: string; reason: 'before-quit' };
}
