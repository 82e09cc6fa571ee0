/** Connects the program's services to the functions that the start calls. */
import type { AppWindow, Desktop } from '../../desktop/contract.ts';
import { codeOf, messageOf } from '../../shared/errors/codedError.ts';
import type { AppChannels } from '../bridge/channels.ts';
import { getDb } from '../db/index.ts';
import {
  markHeldLeasesReleasingForForcedExit,
  prepareForShutdown,
} from '../services/account/accountWriteLeaseExecution.ts';
import * as aiConnectionsService from '../services/account/aiConnectionsService.ts';
import * as helpGuideService from '../services/account/helpGuideService.ts';
import * as signupSurveyService from '../services/account/signupSurveyService.ts';
import { isRendererLifecycleFenceCurrent } from '../services/account/writeLeaseShutdown.ts';
import { createAiService, durableBoardObservers } from '../services/ai/aiService.ts';
import { bindAssetUploadHooks } from '../services/ai/server/paidAiServerClient.ts';
import { stampAssetReferenceClaimRequirement } from '../services/assetLifecycle/boardAssetReferenceClaims.ts';
import { syncBoardReferencesWithRetry } from '../services/assetLifecycle/boardReferenceSyncAttempt.ts';
import { reportBoardReferenceSyncFailure } from '../services/assetLifecycle/boardReferenceSyncFailureLog.ts';
import { boardReferenceSyncReplayService } from '../services/assetLifecycle/boardReferenceSyncReplayService.ts';
import { maintenanceService } from '../services/assetLifecycle/maintenanceService.ts';
import { createDrawingDocumentService } from '../services/drawing/drawingDocumentService.ts';
import { forgetSlideLists, sendSlideChanges } from '../services/drawing/drawingDocuments.ts';
import { errorLogService } from '../services/errorLog/errorLogService.ts';
import { createResizeLoopLog } from '../services/errorLog/resizeLoopLog.ts';
import { bindAssetStorePorts } from '../services/file/assets/assetStorePorts.ts';
import { awaitUploadsIn } from '../services/file/assets/upload/assetBackgroundUploads.ts';
import { measureAssetUploadPhase } from '../services/file/assets/upload/assetUploadPhaseTiming.ts';
import { createFileService } from '../services/file/fileService.ts';
import { fileLibraryShutdown } from '../services/file/library/index.ts';
import { galleryService } from '../services/gallery/galleryService.ts';
import { historyService } from '../services/history/historyService.ts';
import { imageDocStoreService } from '../services/imageEditor/imageDocStoreService.ts';
import { imageEditorDevTiming } from '../services/imageEditor/imageEditorDevTiming.ts';
import { imageEditorDraftService } from '../services/imageEditor/imageEditorDraftService.ts';
import { layerStackService } from '../services/layers/layerStackService.ts';
import { furnitureModelService } from '../services/library/furniture/furnitureModelService.ts';
import { createLibraryService } from '../services/library/libraryService.ts';
import { createOnlineLibraryService } from '../services/library/online/onlineLibraryService.ts';
import { createBgRemoverModelService } from '../services/models/bgRemoverModelService.ts';
import { createMaterialVisualizerServices } from '../services/models/materialVisualizerServices.ts';
import { createOfficeApi } from '../services/office/officeFileApi.ts';
import { uploadOfficeSaves } from '../services/office/officeFileSession.ts';
import { createOfficeFilesService, type OfficeFilesParts } from '../services/office/officeFilesService.ts';
import { findUnsyncedCopies } from '../services/office/workingCopies.ts';
import * as itemCopyService from '../services/pages/itemCopyService.ts';
import * as itemTrashService from '../services/pages/itemTrashService.ts';
import * as pagesService from '../services/pages/pagesService.ts';
import { presetLibraryService } from '../services/presets/presetLibraryService.ts';
import { createLiveBoards } from '../services/project/collaboration/index.ts';
import { projectCoordinator } from '../services/project/projectCoordinator.ts';
import { registerProjectExtensions } from '../services/project/projectExtensions.ts';
import * as projectService from '../services/project/projectService.ts';
import { reviewExtensions } from '../services/project/reviews/index.ts';
import { sharingExtensions } from '../services/project/sharing/index.ts';
import { pendingInviteLink } from '../services/project/sharing/pendingInviteLink.ts';
import { teamExtensions } from '../services/project/team/index.ts';
import * as sheetsService from '../services/sheets/sheetsService.ts';
import { localFileStorageService } from '../services/storage/localFileStorageService.ts';
import { createVrBuilderService, type VrBuilderServiceParts } from '../services/vr/vrBuilderService.ts';
import type { CloseProtectionPorts } from '../services/window/closeProtection.ts';
import { bindAuthPlatform } from '../supabase/auth/authPlatform.ts';
import { authSessionProvider } from '../supabase/auth/authSessionProvider.ts';
import { finishBeforeSignOut } from '../supabase/auth/beforeSignOut.ts';
import * as authService from '../supabase/authService.ts';
import { testConnection } from '../supabase/client.ts';
import { registerSupportInquiryHandlers } from '../supabase/supportInquiryService.ts';
import { PATHS } from '../utils/appPaths.ts';
import { configureSessionIdentityProvider } from '../utils/r2SessionMeter.ts';
import { runStartupMaintenance, startBackgroundSchedulers } from './backgroundWork.ts';
import { openLocalDatabase } from './databaseRecovery.ts';
import type { DesktopUpdate } from './desktopUpdate.ts';
import type { ErrorLogging } from './errorLogging.ts';
import { PROGRAM } from './programFacts.ts';
import { registerServices } from './serviceRegistration.ts';

/** SQL statements have to wait for parts of a save, so the first one must not delay the first screen. */
const FIRST_SAVE_MS = 10_000;
/** A slow server delays quitting only briefly. */
const QUIT_FLUSH_LIMIT_MS = 5_000;

export type ProgramServices = ReturnType<typeof createProgramServices>;

export interface ProgramServicesOptions {
  desktop: Desktop;
  errorLogging: ErrorLogging;
  /** Called when the server no longer accepts this version of the program. */
  requestUpdateCheck: () => void;
  /** Returns null if there is no main window. */
  getMainWindow: () => AppWindow | null;
  /** Address of the development server that serves the pages, or null for the built pages. */
  developmentServer: string | null;
  openVrBuilderWindow: VrBuilderServiceParts['openWindow'];
}

export function createProgramServices({
  desktop,
  errorLogging,
  requestUpdateCheck,
  getMainWindow,
  developmentServer,
  openVrBuilderWindow,
}: ProgramServicesOptions) {
  bindAuthPlatform(desktop);
  configureSessionIdentityProvider(() => authSessionProvider.captureAccountScope().userId);
  bindAssetStorePorts({ imageEditorTiming: imageEditorDevTiming });
  bindAssetUploadHooks({ awaitUploadsIn, measureAssetUploadPhase });
  const { observeDurableBoardSnapshot, registerDurableCollaborationAuthority } = durableBoardObservers;
  const liveBoards = createLiveBoards({
    appVersion: PROGRAM.version,
    power: desktop.power,
    onDesktopUpdateRequired: requestUpdateCheck,
    registerDurableCollaborationAuthority,
  });
  registerProjectExtensions({
    ...liveBoards.extensions,
    observeDurableBoardSnapshot,
    assetReferences: {
      stampAssetReferenceClaimRequirement,
      syncBoardReferencesWithRetry,
      reportBoardReferenceSyncFailure,
      replayPendingBoardReferenceSyncs: boardReferenceSyncReplayService.replayPendingBoardReferenceSyncs,
    },
  });
  registerProjectExtensions(sharingExtensions);
  registerProjectExtensions(reviewExtensions);
  registerProjectExtensions(teamExtensions);
  registerProjectExtensions({
    async sendDocumentChanges(board) {
      await Promise.all([sendSlideChanges(board), uploadOfficeSaves()]);
    },
    hasUnsyncedFiles: async ({ boardId, userId }) =>
      (await findUnsyncedCopies(userId)).some((copy) => copy.boardId === boardId),
    forgetSlideLists,
    prepareOfficeFileCopies: (copy) => createOfficeApi().post('/api/office-files/copy-set', copy),
  });
  const fileService = createFileService(desktop, getMainWindow);
  const libraryService = createLibraryService({ desktop, developmentServer, getMainWindow });

  return {
    testConnection,

    async openDatabase(): Promise<void> {
      try {
        await openLocalDatabase(desktop);
        setTimeout(saveAfterStart, FIRST_SAVE_MS).unref();
        process.once('exit', finishDatabaseSaves);
      } catch (error) {
        // SQLite uses one code for all file errors. Keep the message instead, because it says what is wrong.
        throw codeOf(error) === 'ERR_SQLITE_ERROR' ? new Error(messageOf(error), { cause: error }) : error;
      }
    },

    startErrorLog(channels: AppChannels): void {
      errorLogging.markReady();
      try {
        errorLogging.pruneOld();
      } catch (error) {
        console.warn('[main] error log prune failed:', error);
      }
      errorLogging.registerRendererErrorIpc(channels, {
        resizeLoopLog: createResizeLoopLog({ getDirectory: PATHS.LOG_DIR, enabled: !desktop.application.packaged }),
      });
    },

    auth: authService,
    linkInvites: pendingInviteLink,
    hasPendingCollaborationWork: liveBoards.hasPendingWork,

    async ensureRuntimeFolders(): Promise<void> {
      await Promise.all(
        [PATHS.TEMP_DIR(), PATHS.MODEL_DIR()].map((folder) => localFileStorageService.ensureDir(folder)),
      );
    },

    runStartupMaintenance,
    async runMigrations(): Promise<void> {
      try {
        console.log('[main] historyService.migrate:', await historyService.migrate());
      } catch (error) {
        console.warn('[main] historyService.migrate failed:', messageOf(error));
      }
      // Don't catch this error: without these folders the library can't save anything, so the start must fail.
      await libraryService.init();
      try {
        console.log('[main] libraryService.migrate:', await libraryService.migrate());
      } catch (error) {
        console.warn('[main] libraryService.migrate failed:', messageOf(error));
      }
    },
    registerServices: (channels: AppChannels) =>
      registerServices(desktop.channels, channels, {
        historyService,
        galleryService,
        projectService,
        pagesService,
        sheetsService,
        officeFilesService: createOfficeFilesService({ desktop, ...sheetFilesOf(desktop) }),
        itemTrashService,
        itemCopyService,
        signupSurveyService,
        helpGuideService,
        aiConnectionsService,
        fileService,
        libraryService,
        onlineLibraryService: createOnlineLibraryService({ desktop, getMainWindow, relay: libraryService.relay }),
        presetLibraryService,
        maintenanceService,
        materialVisualizerServices: createMaterialVisualizerServices(desktop.schemes),
        bgRemoverModelService: createBgRemoverModelService(desktop.schemes),
        furnitureModelService,
        vrBuilderService: createVrBuilderService({ host: desktop, openWindow: openVrBuilderWindow }),
        drawingDocumentService: createDrawingDocumentService(desktop),
        aiService: createAiService(desktop),
        layerStackService,
        imageDocStoreService,
        imageEditorDraftService,
        imageEditorDevTiming,
        supportInquiryService: { register: registerSupportInquiryHandlers },
      }),
    startBackgroundSchedulers: () => startBackgroundSchedulers(fileService),

    project: projectService,
    library: libraryService,
  };
}

/** Saves at every start, also if nothing has changed, so that a disk that can't be written is noticed early. */
function saveAfterStart(): void {
  getDb()
    .save()
    .catch((error: unknown) => console.error('[main] the first database save has failed:', messageOf(error)));
}

/** The process exits as soon as this returns, so it must not throw: other listeners still have to run. */
function finishDatabaseSaves(): void {
  try {
    getDb().finishSaves();
  } catch (error) {
    console.error('[main] the last database save has failed:', messageOf(error));
  }
}

/** Loads the spreadsheet modules when the first spreadsheet needs them. */
function sheetFilesOf({ render }: Pick<Desktop, 'render'>): Pick<OfficeFilesParts, 'convertSheet' | 'sheetPreview'> {
  let preview: Promise<OfficeFilesParts['sheetPreview']> | null = null;
  return {
    async convertSheet(sheet) {
      const { convertLegacySheet } = await import('../services/sheets/files/convertLegacySheet.ts');
      return convertLegacySheet(sheet);
    },
    async sheetPreview(bytes) {
      preview ??= import('../services/sheets/files/sheetPreview.ts').then((module) =>
        module.createSheetPreview(render),
      );
      return (await preview)(bytes);
    },
  };
}

/** Collects all services that could lose data when the main window closes. */
export function createCloseProtectionPorts(
  updates: DesktopUpdate,
  {
    closeDocumentWindows,
    finishLibraryChanges,
  }: Pick<CloseProtectionPorts, 'closeDocumentWindows' | 'finishLibraryChanges'>,
): CloseProtectionPorts {
  return {
    fileLibrary: fileLibraryShutdown,
    closeDocumentWindows,
    finishLibraryChanges,
    writeLeases: {
      isRendererLifecycleFenceCurrent: (lifecycle) => isRendererLifecycleFenceCurrent(lifecycle, authSessionProvider),
      prepareForShutdown,
      markHeldLeasesReleasingForForcedExit,
    },
    flushDocuments: () => finishBeforeSignOut(QUIT_FLUSH_LIMIT_MS),
    hasUnconfirmedTeamChanges: projectCoordinator.hasUnconfirmedBoardCollaborationChanges,
    updates,
    errorLog: errorLogService,
  };
}
