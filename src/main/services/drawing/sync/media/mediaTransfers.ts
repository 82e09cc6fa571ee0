/**
 * Uploads and downloads the images of documents: personal ones as the user's assets, those of team boards as the team's
 * assets.
 */

import { randomUUID } from 'node:crypto';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../../shared/ids.ts';
import type { AccountScope } from '../../../../supabase/auth/authSessionProvider.ts';

export interface MediaUpload {
  assetId: string;
  buffer: Uint8Array;
  mimeType: string;
  fileExt: string;
  expectedAccountScope: AccountScope;
}

export interface MediaRead {
  assetId: string;
  /** The board that permits the read. */
  boardId: ProjectId | null;
  isTeamBoard: boolean;
  expectedAccountScope: AccountScope;
}

export interface MediaTransfers {
  uploadMedia(upload: MediaUpload & { userId: string }): Promise<unknown>;
  /** If the team refuses the image, this throws an error whose `code` says why. */
  uploadTeamMedia(upload: MediaUpload & { boardId: ProjectId; documentId: string }): Promise<unknown>;
  readMedia(read: MediaRead): Promise<Uint8Array>;
}

/** The upload modules are loaded with the first image, because most documents have none. */
export const mediaTransfers: MediaTransfers = {
  async uploadMedia({ userId: expectedUserId, ...upload }) {
    const { upload: send } = await import('../../../file/assets/upload/assetUploadServerExecution.ts');
    await send({ expectedUserId, ...upload });
  },

  async uploadTeamMedia({ documentId, buffer, assetId, ...upload }) {
    const { teamAssetDesktopClient } = await import('../../../teamAssets/teamAssetDesktopClient.ts');
    const receipt = await teamAssetDesktopClient.startPrepared({
      ...upload,
      bytes: buffer,
      feature: 'markup_media',
      marker: `markup:${documentId}`,
      operationId: randomUUID(),
      finalizeRequestId: randomUUID(),
    });
    if (receipt.assetId !== assetId) throw codedError('markup_media_upload_failed');
  },

  async readMedia({ assetId, boardId, isTeamBoard, expectedAccountScope }) {
    if (boardId && isTeamBoard) {
      const { teamAssetDesktopClient } = await import('../../../teamAssets/teamAssetDesktopClient.ts');
      return (await teamAssetDesktopClient.read({ boardId, assetId, expectedAccountScope })).buffer;
    }
    const { resolveAssetForRead } = await import('../../../file/assets/read/assetHealthRepairService.ts');
    // A user who no longer has access to the board may still own the image.
    for (const sharedBoardId of boardId ? [boardId, null] : [null]) {
      const read = await resolveAssetForRead({ assetId, sharedBoardId, repairSource: 'drawing_media' });
      if (read.ok) return read.buffer;
    }
    throw codedError('markup_server_media_read_failed');
  },
};
