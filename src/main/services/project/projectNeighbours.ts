/**
 * Services of other areas that the project store works with while some of them work with it. The start hands each over
 * as soon as it stands; until then the store goes on without it and promises nothing in its name.
 */
import type { SupabaseClient } from '@supabase/supabase-js';
import type { Page } from '../../../desktop/contract.ts';
import type { ReferenceClaimSet } from '../../../shared/channels/board.ts';
import type { Messages } from '../../../shared/channels/index.ts';
import type { LooseRecord } from '../../../shared/records/looseValues.ts';
import type { AccountScope } from '../../supabase/auth/authSessionProvider.ts';
import type { AccountChannel, PageChannel } from './channels/neighbourRoutes.ts';

/** The bookkeeping of which stored objects a saved board uses. */
export interface AssetReferences {
  /** The row with the fence that makes the server wait for these claims. Refuses claims of another board. */
  stampAssetReferenceClaimRequirement<Row extends { last_mutation_id: unknown }>(
    row: Row,
    claims: ReferenceClaimSet | null,
    boardId: string,
  ): Row;
  /** Throws the last failure when the revision could not be marked. */
  syncBoardReferencesWithRetry(marker: {
    userId: string;
    boardId: string;
    revision: number;
    expectedUpdatedAt: string;
    referenceClaims: readonly object[];
  }): Promise<SyncedReferences>;
  /** For the log; it never fails. */
  reportBoardReferenceSyncFailure(failure: {
    boardId: string;
    revision: number | null;
    code: string;
    reason: string | null;
  }): void;
  /** One pass over the revisions of this account that are still to be marked. */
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
  boardId: string;
  nodes: unknown;
  candidate: object | null;
  expectedAccountScope: AccountScope;
  expectedSessionIncarnation: number;
}

export interface ProjectNeighbours {
  /** `NEIGHBOUR_ROUTES` says how each channel is answered. */
  accountChannels: Partial<Record<AccountChannel, AccountChannelOperation>>;
  pageChannels: Partial<Record<PageChannel | keyof Messages, PageChannelOperation>>;
  /** Edits of shared documents that the server has not confirmed. */
  hasUnconfirmedCollaborationChanges: (() => boolean) | null;
  assetReferences: AssetReferences | null;
  /** Lets an AI job prove that its result stands on a saved board. */
  observeDurableBoardSnapshot: ((board: DurableBoard) => unknown) | null;
  /** Copies the office files of a board inside the object store, under the key of the copy to come. */
  prepareOfficeFileCopies:
    | ((request: { boardId: string; copyKey: string; canvasId?: string }) => Promise<unknown>)
    | null;
  /** Folds the newest edits of a board's collaboration document into its saved body. */
  requestBoardSoloSettle: ((request: { expectedUserId: string; boardId: string }) => Promise<object>) | null;
  /** Copies inside one organization. Refusals are answers; lost requests throw. */
  teamFolders: {
    copyProject(request: TeamCopyRequest): Promise<unknown>;
    copyBoard(request: TeamCopyRequest): Promise<unknown>;
  } | null;
}

/** Answers a channel of its area for the signed-in account, inside the store's account fence. */
export type AccountChannelOperation = (client: SupabaseClient, userId: string, input: LooseRecord) => Promise<object>;

/** Answers a channel for the page that asked, which may also get events later. */
export type PageChannelOperation = (input: LooseRecord, sender: Page) => object | Promise<object>;

export interface TeamCopyRequest {
  expectedAccountScope: AccountScope;
  [field: string]: unknown;
}

const neighbours: ProjectNeighbours = {
  accountChannels: {},
  pageChannels: {},
  hasUnconfirmedCollaborationChanges: null,
  assetReferences: null,
  observeDurableBoardSnapshot: null,
  prepareOfficeFileCopies: null,
  requestBoardSoloSettle: null,
  teamFolders: null,
};

export const projectNeighbours: Readonly<ProjectNeighbours> = neighbours;

/** Channels add up; every other service is handed over once. */
export function bindProjectNeighbours(services: Partial<ProjectNeighbours>): void {
  Object.assign(neighbours, services, {
    accountChannels: { ...neighbours.accountChannels, ...services.accountChannels },
    pageChannels: { ...neighbours.pageChannels, ...services.pageChannels },
  });
}
