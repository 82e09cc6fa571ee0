/**
 * Services that depend on the project store and that it also uses. They are registered at startup as soon as they are
 * available. Until then, the store works without them.
 */

import type { SupabaseClient } from '@supabase/supabase-js';
import type { Page } from '../../../desktop/contract.ts';
import type { ReferenceClaimSet } from '../../../shared/channels/board.ts';
import type { Messages } from '../../../shared/channels/index.ts';
import type { BoardId, ProjectId } from '../../../shared/ids.ts';
import type { LooseRecord } from '../../../shared/records/looseValues.ts';
import type { AccountScope } from '../../supabase/auth/authSessionProvider.ts';
import type { AccountChannel, PageChannel } from './channels/extensionRoutes.ts';

/** Registers which stored objects a saved board uses. */
export interface AssetReferences {
  /**
   * Returns the row with a digest of the claims, for which the server then waits. Throws if a claim belongs to another
   * board.
   */
  stampAssetReferenceClaimRequirement<Row extends { last_mutation_id: unknown }>(
    row: Row,
    claims: ReferenceClaimSet | null,
    boardId: ProjectId,
  ): Row;
  /** Throws the last error if the revision could not be marked. */
  syncBoardReferencesWithRetry(marker: {
    userId: string;
    boardId: ProjectId;
    revision: number;
    expectedUpdatedAt: string;
    referenceClaims: readonly object[];
  }): Promise<SyncedReferences>;
  /** Logs the failure. Never throws. */
  reportBoardReferenceSyncFailure(failure: {
    boardId: ProjectId;
    revision: number | null;
    code: string;
    reason: string | null;
  }): void;
  /** Sends the markers of this account's revisions that are still missing on the server. */
  replayPendingBoardReferenceSyncs(cause: { reason: string }): Promise<unknown>;
}

export interface SyncedReferences {
  ok: boolean;
  row?: object | null;
  referenceCount?: number;
  replayed?: boolean;
  reason?: string | null;
  error?: unknown;
}

export interface DurableBoard {
  accountUserId: string;
  boardId: ProjectId;
  nodes: unknown;
  candidate: object | null;
  expectedAccountScope: AccountScope;
  expectedSessionIncarnation: number;
}

export interface ProjectExtensions {
  /** `EXTENSION_ROUTES` defines how each channel is handled. */
  accountChannels: Partial<Record<AccountChannel, AccountChannelOperation>>;
  pageChannels: Partial<Record<PageChannel | keyof Messages, PageChannelOperation>>;
  /** Returns whether shared documents have edits that the server has not confirmed. */
  hasUnconfirmedCollaborationChanges: (() => boolean) | null;
  assetReferences: AssetReferences | null;
  /** Records a saved board, so that an AI job can prove that its result is on it. */
  observeDurableBoardSnapshot: ((board: DurableBoard) => unknown) | null;
  /**
   * Sends the unsent changes of a board's slides and open office files, because the server copies its own versions. Throws
   * an error with a code if slides can't be sent.
   */
  sendDocumentChanges: ((board: { boardId: ProjectId; userId: string }) => Promise<void>) | null;
  /** Returns whether office files of the project have edits that could not be uploaded. */
  hasUnsyncedFiles: ((board: { boardId: ProjectId; userId: string }) => Promise<boolean>) | null;
  /** Call it after the server has copied slides to the project. */
  forgetSlideLists: ((boardId: ProjectId) => Promise<void>) | null;
  /** Copies the office files of a board in the object store, for a copy with the given id. */
  prepareOfficeFileCopies:
    | ((request: { boardId: ProjectId; copyKey: string; canvasId?: BoardId }) => Promise<unknown>)
    | null;
  /** Writes the newest edits of a board's collaboration document into its saved body. */
  requestBoardSoloSettle: ((request: { expectedUserId: string; boardId: ProjectId }) => Promise<object>) | null;
  /** Copies boards and folders within one organization. Refusals are returned as answers; failed requests throw. */
  teamFolders: {
    copyProject(request: TeamCopyRequest): Promise<unknown>;
    copyBoard(request: TeamCopyRequest): Promise<unknown>;
  } | null;
}

/** Handles a channel for the signed-in account. The answer is discarded if the account changes. */
export type AccountChannelOperation = (client: SupabaseClient, userId: string, input: LooseRecord) => Promise<object>;

/** Handles a channel for the page that sent the request, to which it may also send events later. */
export type PageChannelOperation = (input: LooseRecord, sender: Page) => object | Promise<object>;

export interface TeamCopyRequest {
  expectedAccountScope: AccountScope;
  [field: string]: unknown;
}

const extensions: ProjectExtensions = {
  accountChannels: {},
  pageChannels: {},
  hasUnconfirmedCollaborationChanges: null,
  assetReferences: null,
  observeDurableBoardSnapshot: null,
  sendDocumentChanges: null,
  hasUnsyncedFiles: null,
  forgetSlideLists: null,
  prepareOfficeFileCopies: null,
  requestBoardSoloSettle: null,
  teamFolders: null,
};

export const projectExtensions: Readonly<ProjectExtensions> = extensions;

/** Adds the channels to the existing ones, and sets the other services. */
export function registerProjectExtensions(services: Partial<ProjectExtensions>): void {
  Object.assign(extensions, services, {
    accountChannels: { ...extensions.accountChannels, ...services.accountChannels },
    pageChannels: { ...extensions.pageChannels, ...services.pageChannels },
  });
}
