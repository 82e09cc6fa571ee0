/**
 * What the asset store asks of services that need it themselves. The start hands them over; until then each answers that
 * it is not there.
 */
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';

export interface AssetStorePorts {
  teamAssets: {
    startPrepared(input: PreparedTeamAssetInput): Promise<PreparedTeamAssetReceipt>;
    /** Whether a pending image of a team board, of any account, still needs the local file. */
    isPending(assetId: string): Promise<boolean>;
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
  localFirst: {
    /** Whether an upload of any account still needs the local file. */
    isAwaitingUpload(assetId: string): Promise<boolean>;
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
  expectedAccountScope: AccountScope;
}

export interface PreparedTeamAssetReceipt {
  state: string;
  assetId: string;
  assetObjectId: string;
}

export interface ReleaseAnswer {
  ok: boolean;
  count?: number;
  reason?: string;
}

export const assetStorePorts: AssetStorePorts = {
  teamAssets: {
    async startPrepared() {
      throw codedError('team_assets_unavailable');
    },
    isPending: async () => false,
  },
  preparedReferences: {
    schedulePreSubmitPreparedReferenceCleanup: async () => ({ ok: false, reason: 'prepared_references_unavailable' }),
  },
  localFirst: { isAwaitingUpload: async () => false },
  imageEditorTiming: { note: () => {} },
};

export function bindAssetStorePorts(services: Partial<AssetStorePorts>): void {
  Object.assign(assetStorePorts, services);
}
