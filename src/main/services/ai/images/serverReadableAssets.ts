/** Makes sure that the server can read the images of a request before the request is sent. */

import { sniffImageKind } from '../../../../shared/assets/imageSignatures.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import { decodeBase64 } from '../../../utils/byteSlices.ts';
import { isNetworkFailure } from '../../../utils/http.ts';
import { ensureAssetRemote } from '../../file/assets/save/assetMirror.ts';
import { saveAsset } from '../../file/assets/save/assetSave.ts';
import { teamAssetDesktopClient } from '../../teamAssets/teamAssetDesktopClient.ts';
import type { RequestAccount } from '../submits/requestAccount.ts';

/** These codes are kept, because the user can free up storage. Otherwise the error would blame the image. */
const STORAGE_FULL_CODES = ['personal_storage_quota_exceeded', 'project_quota_exceeded', 'team_storage_quota_exceeded'];

const NO_ANSWER_CODES = ['network_unavailable', 'auth_session_unavailable', 'paid_ai_server_timeout'];

export interface AssetAccess {
  ensureAssetRemote: typeof ensureAssetRemote;
  saveAsset: typeof saveAsset;
  /** Checks that the user may read the image on the team board. Throws if not. */
  authorizeTeamRead(read: { boardId: ProjectId; assetId: string; expectedAccountScope: AccountScope }): Promise<void>;
}

export const assetAccess: AssetAccess = {
  ensureAssetRemote,
  saveAsset,
  async authorizeTeamRead(read) {
    await teamAssetDesktopClient.read({ ...read, authorizeOnly: true });
  },
};

export interface ServerAssetRequest {
  assetId?: string | null;
  /** The image as base64, with or without a data URL prefix. It is saved as an asset if there is no asset id. */
  base64?: string | null;
  mime?: string | null;
  /** Images of a team board are never copied to the user's own assets. */
  team?: { boardId: ProjectId; missingAsset: string } | null;
  /** Continue if the upload fails, because the server may already have the image. */
  isOptional?: boolean;
  /** Prefix of the log lines, for example "[bg-remove:submit] source asset". */
  log: string;
}

/**
 * Returns the id by which the server reads the image, or null if there is none. Throws "network_unavailable" without a
 * connection. Other codes would tell the user that the image is the problem.
 */
export async function prepareServerAsset(
  access: AssetAccess,
  account: RequestAccount,
  request: ServerAssetRequest,
): Promise<string | null> {
  try {
    return await prepare(access, account, request);
  } catch (error) {
    throw isCausedByNetwork(error) ? codedError('network_unavailable', { cause: error }) : error;
  }
}

/** Returns the code for an error that happened while the images of a request were prepared. */
export function unpreparedCodeOf(error: unknown, otherwise: string): string {
  const code = codeOf(error);
  if (code && STORAGE_FULL_CODES.includes(code)) return code;
  return isCausedByNetwork(error) ? 'network_unavailable' : otherwise;
}

/** Uploads replace the errors of the network by errors of their own. */
function isCausedByNetwork(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  return isNetworkFailure(error) || NO_ANSWER_CODES.includes(codeOf(error) ?? '') || isCausedByNetwork(error.cause);
}

async function prepare(
  access: AssetAccess,
  account: RequestAccount,
  { assetId: given, base64, mime, team, isOptional, log }: ServerAssetRequest,
): Promise<string | null> {
  account.assertCurrent();
  const assetId = given?.trim() || null;
  const mimeType = mime || 'image/png';
  const owner = { expectedUserId: account.userId, expectedAccountScope: account.scope };
  if (team) {
    if (!assetId) throw new Error(team.missingAsset);
    await access.authorizeTeamRead({ boardId: team.boardId, assetId, expectedAccountScope: account.scope });
    account.assertCurrent();
    return assetId;
  }
  if (assetId) {
    try {
      // If the image is not on this computer, the server may still have it.
      await access.ensureAssetRemote({ assetId, mimeType, ...owner });
    } catch (error) {
      account.assertCurrent();
      console.warn(`${log} remote mirror failed:`, { assetId, message: messageOf(error) });
      if (!base64 && !isOptional) throw error;
    }
    account.assertCurrent();
    return assetId;
  }
  if (!base64) return null;
  const base64Data = stripDataUrlPrefix(base64);
  const firstBytes = Buffer.from(base64Data.slice(0, 2048), 'base64');
  const saved = await access.saveAsset({
    base64Data,
    mimeType: sniffImageKind(firstBytes) ?? mimeType,
    skipSingleFileLimit: true,
    ...owner,
  });
  account.assertCurrent();
  return saved.assetId;
}

export function stripDataUrlPrefix(text: string): string {
  return text.replace(/^\s*data:[^,]*,/i, '').trim();
}

/** Returns null if the text contains no image. */
export async function pictureBytes(text: unknown): Promise<Uint8Array | null> {
  const base64 = typeof text === 'string' ? stripDataUrlPrefix(text) : '';
  return base64 ? decodeBase64(base64) : null;
}
