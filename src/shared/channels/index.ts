/*
 * Merges the channel types of the single areas into four maps keyed by channel name: requests,
 * blocking requests, messages and events. It then compares these names with the channel table,
 * purely at compile time. The table is flattened to a union of names and corrected by two lists of
 * exceptions, while the typed side is the union of the keys of the four maps. Both meet in
 * `Channel`, which compiles only if they are equal. Unless it is an exception, a new channel
 * therefore needs a table entry and a type in an interface that one of the maps extends.
 */
import type { ipcChannelsData } from '../constants/ipcChannelsData.ts';
import type { AiCalls } from './ai.ts';
import type { AiConnectionsCalls } from './aiConnections.ts';
import type { AppCalls, AppEvents } from './app.ts';
import type { AssetCalls, AssetEvents } from './asset.ts';
import type { AuthCalls, AuthEvents } from './auth.ts';
import type { BgRemoverCalls, BgRemoverEvents } from './bgRemover.ts';
import type { BoardCalls } from './board.ts';
import type {
  BoardCollaborationCalls,
  BoardCollaborationEvents,
  BoardCollaborationMessages,
} from './boardCollaboration.ts';
import type { BoardLiveReviewCalls, BoardLiveReviewEvents, BoardLiveReviewMessages } from './boardLiveReview.ts';
import type { BoardReviewCalls, BoardReviewEvents } from './boardReview.ts';
import type { BoardShareCalls, BoardShareEvents } from './boardShare.ts';
import type { ClipboardCalls } from './clipboard.ts';
import type { DevTimingCalls } from './devTiming.ts';
import type { DrawingDocumentCalls } from './drawingDocument.ts';
import type { DrawingDocumentEvents } from './drawingDocumentEvents.ts';
import type { ErrorCalls } from './error.ts';
import type { ExportCalls } from './export.ts';
import type { FileCalls } from './file.ts';
import type { FileLibraryCalls } from './fileLibrary.ts';
import type { Furniture3dCalls } from './furniture3d.ts';
import type { GalleryCalls } from './gallery.ts';
import type { HelpGuideCalls } from './helpGuide.ts';
import type { HistoryCalls } from './history.ts';
import type { HomeCalls } from './home.ts';
import type { ImageDocCalls } from './imageDoc.ts';
import type { ImageEditorDraftCalls } from './imageEditorDraft.ts';
import type { ItemCopyCalls } from './itemCopy.ts';
import type { ItemTrashCalls } from './itemTrash.ts';
import type { JobCalls, JobEvents } from './job.ts';
import type { LayerStackCalls } from './layerStack.ts';
import type { LibraryCalls, LibraryEvents, LibraryMessages } from './library.ts';
import type { LinkCalls } from './link.ts';
import type { LinkInviteCalls, LinkInviteEvents } from './linkInvite.ts';
import type { MaterialVisualizerCalls } from './materialVisualizer.ts';
import type { OfficeFilesCalls, OfficeFilesEvents } from './officeFiles.ts';
import type { OnlineLibraryCalls, OnlineLibraryEvents } from './onlineLibrary.ts';
import type { OrphanCalls } from './orphan.ts';
import type { PagesCalls } from './pages.ts';
import type { PersonalBoardTrashCalls } from './personalBoardTrash.ts';
import type { PresetLibraryCalls } from './presetLibrary.ts';
import type { ProjectCalls, ProjectEvents } from './project.ts';
import type { ProjectSessionCalls, ProjectSessionSyncCalls } from './projectSession.ts';
import type { ProjectShareCalls } from './projectShare.ts';
import type { PublicBoardLinkCalls } from './publicBoardLink.ts';
import type { SheetsCalls } from './sheets.ts';
import type { SignupSurveyCalls } from './signupSurvey.ts';
import type { SupabaseCalls } from './supabase.ts';
import type { SupportInquiryCalls } from './supportInquiry.ts';
import type { TeamBoardTrashCalls } from './teamBoardTrash.ts';
import type { TeamOrganizationCalls } from './teamOrganization.ts';
import type { ThreedCalls } from './threed.ts';
import type { VrBuilderCalls, VrBuilderEvents, VrBuilderMessages } from './vrBuilder.ts';
import type { WindowCalls, WindowEvents, WindowMessages } from './window.ts';

/** Requests from pages that the main process responds to. */
export interface Calls
  extends AiCalls,
    AiConnectionsCalls,
    AppCalls,
    AssetCalls,
    AuthCalls,
    BgRemoverCalls,
    BoardCalls,
    BoardCollaborationCalls,
    BoardLiveReviewCalls,
    BoardReviewCalls,
    BoardShareCalls,
    ClipboardCalls,
    DevTimingCalls,
    DrawingDocumentCalls,
    ErrorCalls,
    ExportCalls,
    FileCalls,
    FileLibraryCalls,
    Furniture3dCalls,
    GalleryCalls,
    HelpGuideCalls,
    HistoryCalls,
    HomeCalls,
    ImageDocCalls,
    ImageEditorDraftCalls,
    ItemCopyCalls,
    ItemTrashCalls,
    JobCalls,
    LayerStackCalls,
    LibraryCalls,
    LinkCalls,
    LinkInviteCalls,
    MaterialVisualizerCalls,
    OfficeFilesCalls,
    OnlineLibraryCalls,
    OrphanCalls,
    PagesCalls,
    PersonalBoardTrashCalls,
    PresetLibraryCalls,
    ProjectCalls,
    ProjectSessionCalls,
    ProjectShareCalls,
    PublicBoardLinkCalls,
    SheetsCalls,
    SignupSurveyCalls,
    SupabaseCalls,
    SupportInquiryCalls,
    TeamBoardTrashCalls,
    TeamOrganizationCalls,
    ThreedCalls,
    VrBuilderCalls,
    WindowCalls {}

/** Synchronous requests, which block the page until the response arrives. */
export interface SyncCalls extends ProjectSessionSyncCalls {}

/** Messages from pages without a response, with the type of their content. */
export interface Messages
  extends BoardCollaborationMessages,
    BoardLiveReviewMessages,
    LibraryMessages,
    VrBuilderMessages,
    WindowMessages {}

/** Events that the main process sends to pages, with the type of their content. */
export interface Events
  extends AppEvents,
    AssetEvents,
    AuthEvents,
    BgRemoverEvents,
    BoardCollaborationEvents,
    BoardLiveReviewEvents,
    BoardReviewEvents,
    BoardShareEvents,
    DrawingDocumentEvents,
    JobEvents,
    LibraryEvents,
    LinkInviteEvents,
    OfficeFilesEvents,
    OnlineLibraryEvents,
    ProjectEvents,
    VrBuilderEvents,
    WindowEvents {}

/**
 * The check needs literal names. If the table's values were typed as plain `string`,
 * `ServedChannel` would become `string`, which doesn't fit into `TypedChannel`, and `Channel`
 * would stop compiling.
 */
type Table = typeof ipcChannelsData;
/**
 * Turns one group into the union of its values: `{ A: 'x:a', B: 'x:b' }` gives `'x:a' | 'x:b'`.
 */
type NamesOf<Group> = Group[keyof Group];
/**
 * Collects the names group by group and joins them with the final index. `NamesOf` on the union of
 * all groups would see only the keys that they share. `ADMIN` is left out, so a name that occurs
 * only there must not get a type here.
 */
type TableChannel = { [Group in Exclude<keyof Table, 'ADMIN'>]: NamesOf<Table[Group]> }[Exclude<keyof Table, 'ADMIN'>];

/** Channels in the table that are not used. */
type UnservedChannel = 'global-paste-trigger' | 'history:update-admin-audit' | 'public-board-link:open';
/** Channels that pages may use although they are not in the table. */
type ExtraChannel = 'clipboard:write-image';

/**
 * A name in several maps counts once: `library:add-to-canvas-result` is both a message and an
 * event. The check proves that a channel has some type, not that it is in the right map.
 */
type TypedChannel = keyof Calls | keyof SyncCalls | keyof Messages | keyof Events;
/**
 * `history:update-admin-audit` is taken out, so giving it a type breaks `Channel` until it leaves
 * `UnservedChannel`. `clipboard:write-image` is added, so it needs a type. `Exclude` ignores names
 * that the table lacks, so an outdated entry in `UnservedChannel` causes no error by itself.
 */
type ServedChannel = Exclude<TableChannel, UnservedChannel> | ExtraChannel;

/**
 * Returns `Names` unchanged; the constraint does the work. A typed `a:x` without a table entry
 * fails in `Within<TypedChannel, ServedChannel>`, and a table entry `a:y` without a type fails in
 * the reverse, so `Channel` needs both directions.
 */
type Within<Names extends Whole, Whole> = Names;
/**
 * Compilation fails if a channel is in the table but has no type, or the other way round.
 * @public
 */
export type Channel = Within<TypedChannel, ServedChannel> | Within<ServedChannel, TypedChannel>;
