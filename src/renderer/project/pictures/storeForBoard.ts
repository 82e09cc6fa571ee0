import type { AssetSaveAnswer } from '../../../shared/channels/asset.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import { draftMarkerOf } from './draftMarker.ts';

/** Of all videos, only MP4 files can be uploaded to a team. The MOV files of iPhones have the same structure, and only their type differs. */
const TEAM_VIDEOS: readonly string[] = ['video/mp4', 'video/quicktime'];

/** Stores a video or its poster where everybody on the board can open it. */
export async function storeForBoard(
  boardId: ProjectId,
  file: Blob,
  { expectedUserId, invoke }: { expectedUserId: string; invoke: InvokeMain },
): Promise<AssetSaveAnswer> {
  const isTeamVideo = namesTeamBoard(boardId) && TEAM_VIDEOS.includes(file.type);
  return invoke('asset:save', {
    expectedUserId,
    base64Data: new Uint8Array(await file.arrayBuffer()).toBase64(),
    mimeType: isTeamVideo ? 'video/mp4' : file.type,
    draftReferenceMarker: draftMarkerOf(boardId, 'board_video'),
  });
}
