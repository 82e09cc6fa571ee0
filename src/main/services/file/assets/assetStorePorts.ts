/**
 * Functions of other services that the asset store needs. They are passed in at startup, because those services use the
 * asset store themselves. Until then, each one reports that it is unavailable.
 */

import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';

export interface AssetStorePorts {
  teamAssets: {
    startPrepared(input: PreparedTeamAssetInput): Promise<PreparedTeamAssetReceipt>;
    /** Returns whether any account has a pending team board image that still needs the local file. */
    isPending(assetId: string): Promise<boolean>;
  };
  preparedReferences: {
    schedulePreSubmitPreparedReferenceCleanup(request: {
      draftId: string;
      feature?: string | null;
      ownerScope: 'organization';
      boardId: ProjectId;
      userId: string;
      expectedAccountScope: AccountScope;
      preparedReferenceImages: readonly unknown[];
    }): Promise<ReleaseAnswer>;
  };
  localFirst: {
    /** Returns whether an upload of any account still needs the local file. */
    isAwaitingUpload(assetId: string): Promise<boolean>;
  };
  imageEditorTiming: {
    note(record: Record<string, unknown>): void;
  };
}

/** Identifies the draft of an AI request that uses an image while it is prepared. */
export interface DraftReferenceMarker {
  ownerScope?: string | null;
  draftId?: string | null;
  feature?: string | null;
  boardId?: ProjectId | null;
  nodeId?: string | null;
}

export interface PreparedTeamAssetInput {
  bytes: Uint8Array;
  mimeType: string;
  fileExt: string;
  boardId: ProjectId;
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
