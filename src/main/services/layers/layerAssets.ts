/** Reads and saves the images of layers: the account's own ones, or those of the team on a team board. */

import type { LayerTeamScope } from '../../../shared/channels/layers.ts';
import { codedError, codeOf } from '../../../shared/errors/codedError.ts';
import { isDefiniteFailure } from '../../../shared/errors/uncertainFailure.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import type { AccountScope } from '../../supabase/auth/authSessionProvider.ts';
import { resolveAssetForRead } from '../file/assets/read/assetHealthRepairService.ts';
import { saveAsset } from '../file/assets/save/assetSave.ts';
import { captureRequiredAssetIpcAccountScope } from '../file/assets/save/assetWriteAccountGuard.ts';
import { teamAssetDesktopClient } from '../teamAssets/teamAssetDesktopClient.ts';

export const ACCOUNT_CHANGED = 'asset_write_account_changed';

const TEAM_ACCOUNT_CODES: readonly (string | null)[] = [ACCOUNT_CHANGED, 'team_asset_desktop_account_changed'];
const IMAGE_TYPES: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  webp: 'image/webp',
};

export interface LayerAssetPorts {
  captureAccount: (expectedUserId: string) => AccountScope;
  resolveAssetForRead: typeof resolveAssetForRead;
  saveAsset: typeof saveAsset;
  readTeamAsset: typeof teamAssetDesktopClient.read;
}

export const layerAssetPorts: LayerAssetPorts = {
  captureAccount: captureRequiredAssetIpcAccountScope,
  resolveAssetForRead,
  saveAsset,
  readTeamAsset: teamAssetDesktopClient.read,
};

/** The account or team whose images a request uses. */
export interface LayerAssetOwner {
  expectedUserId: string;
  scope: AccountScope;
  team: LayerTeamScope | null;
  sharedBoardId: string | null;
}

export interface LayerImageFile {
  buffer: Uint8Array;
  mime: string;
}

export interface SavedPicture {
  assetId: string;
  /** Set only on a team board. */
  assetObjectId?: string;
  /** True if the image is only on this computer so far. */
  remotePending?: true;
}

export function createLayerAssets(ports: LayerAssetPorts, owner: LayerAssetOwner) {
  const { team, scope, expectedUserId } = owner;

  async function read(assetId: string): Promise<LayerImageFile> {
    if (team) return readOfTeam(assetId, team.boardId);
    // Try the account's own assets first. On a shared board, a layer may also belong to another user.
    return readThrough(owner.sharedBoardId ? [null, owner.sharedBoardId] : [null], assetId);
  }

  async function readOfTeam(assetId: string, boardId: ProjectId): Promise<LayerImageFile> {
    try {
      const { buffer, mimeType } = await ports.readTeamAsset({ boardId, assetId, expectedAccountScope: scope });
      const mime = Object.values(IMAGE_TYPES).includes(mimeType) ? mimeType : 'image/jpeg';
      if (buffer.length > 0) return { buffer, mime };
    } catch (error) {
      if (TEAM_ACCOUNT_CODES.includes(codeOf(error))) throw codedError(ACCOUNT_CHANGED);
    }
    // The team's client refuses images over 20 MB, but earlier versions stored such AI results.
    return readThrough([boardId], assetId);
  }

  async function readThrough(boards: readonly (string | null)[], assetId: string): Promise<LayerImageFile> {
    for (const sharedBoardId of boards) {
      const source = { assetId, sharedBoardId, repairSource: 'layer_engine', r2Context: 'asset_repair' };
      const picture = await ports.resolveAssetForRead(source);
      if (!picture.ok || picture.buffer.length === 0) continue;
      return { buffer: picture.buffer, mime: IMAGE_TYPES[picture.ext.toLowerCase()] ?? 'image/jpeg' };
    }
    throw codedError('layer_asset_unavailable');
  }

  async function save(bytes: Uint8Array, mimeType: string): Promise<SavedPicture> {
    const picture = {
      sourceBytes: bytes,
      mimeType,
      includeRemoteMetadata: true,
      expectedUserId,
      expectedAccountScope: scope,
      draftReferenceMarker: team && { ownerScope: 'organization', ...team },
    };
    const saved = await ports.saveAsset(picture).catch((error: unknown) => {
      if (team || codeOf(error) === ACCOUNT_CHANGED || isDefiniteFailure(error)) throw error;
      // Save locally without waiting for the upload, so that layers can be shown and hidden without a connection.
      return ports.saveAsset({ ...picture, remoteUpload: 'background' });
    });
    const { assetId, assetObjectId, remotePending } = saved;
    if (!assetId || (team && !assetObjectId)) throw codedError('layer_asset_save_failed');
    return { assetId, ...(team && assetObjectId && { assetObjectId }), ...(remotePending && { remotePending }) };
  }

  return { read, save };
}
