/** What can be done with a generation of the past. */
import type { BoardNode, Size } from '../../../shared/board/model.ts';
import { fittedSize } from '../../../shared/board/nodes/placement.ts';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { admitDocuments } from '../../board/clipboard/clipboardDocuments.ts';
import { changeSettings, generateDock } from '../board/generateDock.ts';
import { measurePicture } from '../board/pictureFacts.ts';
import { placeInView } from '../board/places.ts';
import { storePoster } from '../videos/depictVideo.ts';
import { getHistoryDisplayEntryById } from './historyReads.ts';

const LONGEST_SIDE = 360;

/** Its words stand in the dock again, to be changed or sent as they are. False for one that has none. */
export async function reusePrompt(entry: HistoryEntry): Promise<boolean> {
  // Only entries of teams are listed with their prompt.
  const { userPrompt, engineModelId } = entry.prompt
    ? { userPrompt: entry.prompt, engineModelId: entry.engineId }
    : ((await getHistoryDisplayEntryById(entry.id)) ?? {});
  if (!userPrompt) return false;
  changeSettings({ prompt: userPrompt, ...(engineModelId && { model: engineModelId }) });
  generateDock.setState({ isOpen: true, tool: 'create' });
  return true;
}

/** The picture that represents an entry: for a model its preview, for a video its start frame. */
export function pictureIdOf(entry: HistoryEntry): string | null | undefined {
  const { resultAssetId, previewAssetId, sourceAssetId, resultMime } = entry;
  // Without a preview of their own, entries name the result again.
  if (resultMime?.startsWith('video/')) return previewAssetId === resultAssetId ? sourceAssetId : previewAssetId;
  return resultMime?.startsWith('model/') ? previewAssetId : resultAssetId;
}

/** False when the picture is not there any more. */
export async function putOnBoard(canvas: BoardCanvasCore, entry: HistoryEntry): Promise<boolean> {
  const { resultAssetId: assetId } = entry;
  const isVideo = entry.resultMime?.startsWith('video/') === true;
  // The start frame can have another shape than the video.
  const poster = isVideo ? await storePoster(assetId, canvas.board.boardId).catch(() => null) : null;
  const pictureId = poster ?? pictureIdOf(entry);
  const address = pictureId ? await canvas.assets.loadAsset(pictureId, 4096) : null;
  if (!assetId || !address) return false;
  const natural: Size = await measurePicture(address);
  const { rect, parentId } = placeInView(canvas, `${natural.width}:${natural.height}`);
  const id = `media_${crypto.randomUUID()}`;
  const node: BoardNode = {
    id,
    type: 'mediaNode',
    position: { x: Math.round(rect.x), y: Math.round(rect.y) },
    style: fittedSize(natural, LONGEST_SIDE),
    data: {
      isGhost: false,
      assetId,
      mimeType: entry.resultMime ?? 'image/png',
      historyId: entry.id,
      ...natural,
      ...(pictureId !== assetId && { assetType: isVideo ? 'video' : 'model_3d', thumbnailAssetId: pictureId }),
      ...(entry.displayLabel && { label: entry.displayLabel }),
      locked: false,
    },
    ...(parentId && { parentId }),
  };
  const targetBoardId = canvas.board.boardId;
  // People from outside the team only read the pictures of their own board, so this one must become a picture of it.
  const isReadable =
    !namesTeamBoard(targetBoardId) ||
    (await admitDocuments({ boardId: entry.boardId ?? '', scope: null }, { nodes: [node], targetBoardId }));
  if (!isReadable) return false;
  const added = canvas.edit([{ type: 'nodes.add', nodes: [node] }]);
  if (added.ok) canvas.select({ nodes: [id] });
  return added.ok;
}
