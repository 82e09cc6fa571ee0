/** The interface of the two upload protocols for team storage. Both continue unfinished uploads after a crash. */
import type { ProjectId } from '../../../../shared/ids.ts';
import type { TeamAssetAuthorityKind, TeamImageExtension } from '../../../../shared/teamAssets/uploadV2Messages.ts';
import type { TeamImageGeometry } from '../../../../shared/teamAssets/uploadV2Values.ts';
import { isFlagOn } from '../../../bridge/index.ts';

export interface TeamUpload {
  operationId: string;
  nodeId: string;
  assetId: string;
  mimeType: string;
  geometry: TeamImageGeometry;
  isUploaded: boolean;
  /** True if the server no longer holds the upload, but this computer can still send the image again. */
  isAbandoned?: boolean;
}

export interface TeamImage {
  bytes: Uint8Array;
  mimeType: 'image/png' | 'image/jpeg' | 'image/webp';
  fileExt: TeamImageExtension;
}

/** An upload is final once the server has saved the board with the image on it. */
export type TeamUploadStage = 'uploaded' | 'finalized' | 'abandoned';

export interface TeamUploadProtocol {
  /** Resolves when the image is stored on this computer, while `sending` goes on. */
  start(
    image: TeamImage,
    node: { nodeId: string; geometry: TeamImageGeometry },
  ): Promise<{ upload: TeamUpload; sending: Promise<unknown> }>;
  list(): Promise<TeamUpload[]>;
  /** Continues where the upload stopped. Sends an abandoned or cancelled upload again if that is allowed. */
  advance(operationId: string): Promise<TeamUploadStage>;
  /** Removes a finished or abandoned upload. */
  end(operationId: string): Promise<void>;
  /** Ends an upload in any stage, without the server. */
  cancel(operationId: string): Promise<void>;
}

export interface TeamPlace {
  expectedUserId: string;
  boardId: ProjectId;
  authorityKind: TeamAssetAuthorityKind;
}

/** Returns the protocol that the feature flags select. The main process has already validated the flags. */
export function teamAssetImportProtocol(authorityKind: TeamAssetAuthorityKind): 'v1' | 'v2' {
  const needed = [
    'TEAM_PLAN_ASSET_PROTOCOL_V2_ENABLED',
    'TEAM_PLAN_ENABLED',
    'TEAM_PLAN_ASSET_IMPORT_ENABLED',
    ...(authorityKind === 'external_editor' ? ['TEAM_PLAN_EXTERNAL_EDITOR_ENABLED'] : []),
  ];
  return needed.every(isFlagOn) ? 'v2' : 'v1';
}
