/**
 * What the asset store asks of services that need it themselves. The start hands them over; until then each answers that
 * it is not there.
 */
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import type { ExactCreatedAsset } from './preparedAsset.ts';

export interface AssetStorePorts {
  teamAssets: {
    startPrepared(input: PreparedTeamAssetInput): Promise<PreparedTeamAssetReceipt>;
  };
  references: {
    /** Asks for the deletion of objects that an operation created and did not hand back. */
    scheduleAbortedBoardImportAssets(
      request: { userId: string; assets: readonly ExactCreatedAsset[] },
      options: { assertAccountCurrent: () => void },
    ): Promise<CleanupAnswer>;
    markDraftNormalizedReferenceAsset(mark: {
      draftReferenceMarker: DraftReferenceMarker;
      userId: string | null;
      assetObjectId: string | null;
    }): Promise<MarkerAnswer>;
    releaseDraftNormalizedReferenceMarkers(draft: {
      draftId: string | null;
      feature: string | null;
      userId: string | null;
    }): Promise<ReleaseAnswer>;
    collectHistoryAssetReferences(entry: object): HistoryAssetReference[];
    /** Logs the result where it is worth a line, taking the first of the inputs that wants one. */
    finishRepair(inputs: readonly object[], result: object): Promise<unknown>;
  };
  preparedReferences: {
    schedulePreSubmitPreparedReferenceCleanup(request: {
      draftId: string;
      feature?: string | null;
      ownerScope: 'organization';
      boardId: string;
      userId: string;
      expectedAccountScope: AccountScope;
      preparedReferenceImages: readonly unknown[];
    }): Promise<ReleaseAnswer>;
  };
  imageEditorTiming: {
    note(record: Record<string, unknown>): void;
  };
}

/** Names the draft of an AI request that holds a picture while it is prepared. */
export interface DraftReferenceMarker {
  ownerScope?: string | null;
  draftId?: string | null;
  feature?: string | null;
  boardId?: string | null;
  nodeId?: string | null;
}

export interface PreparedTeamAssetInput {
  bytes: Uint8Array;
  mimeType: string;
  fileExt: string;
  boardId: string;
  feature: string;
  marker: string;
  operationId: string;
  finalizeRequestId: string;
  expectedAccountScope: AccountScope | null;
}

export interface PreparedTeamAssetReceipt {
  state: string;
  assetId: string;
  assetObjectId: string;
}

export interface CleanupAnswer {
  ok: boolean;
  scheduled: number;
  reason?: string;
  items?: readonly { status: string }[];
}

export interface MarkerAnswer {
  ok: boolean;
  skipped?: boolean;
  reason?: string;
  error?: unknown;
}

export interface ReleaseAnswer {
  ok: boolean;
  count?: number;
  reason?: string;
}

export interface HistoryAssetReference {
  assetId: string;
  refType: string;
  refId: string;
  historyId?: string | null;
  boardId?: string | null;
  nodeId?: string | null;
}

const NO_REFERENCES = 'asset_references_unavailable';

export const assetStorePorts: AssetStorePorts = {
  teamAssets: {
    async startPrepared() {
      throw codedError('team_assets_unavailable');
    },
  },
  references: {
    scheduleAbortedBoardImportAssets: async () => ({ ok: false, scheduled: 0, reason: NO_REFERENCES }),
    markDraftNormalizedReferenceAsset: async () => ({ ok: false, reason: NO_REFERENCES }),
    releaseDraftNormalizedReferenceMarkers: async () => ({ ok: false, count: 0, reason: NO_REFERENCES }),
    collectHistoryAssetReferences() {
      throw codedError(NO_REFERENCES);
    },
    finishRepair: async () => undefined,
  },
  preparedReferences: {
    schedulePreSubmitPreparedReferenceCleanup: async () => ({ ok: false, reason: 'prepared_references_unavailable' }),
  },
  imageEditorTiming: { note: () => {} },
};

export function bindAssetStorePorts(services: Partial<AssetStorePorts>): void {
  Object.assign(assetStorePorts, services);
}
