/** What can be done with a generation of the past. */
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { admitDocuments } from '../../board/clipboard/clipboardDocuments.ts';
import { changeSettings, generateDock } from '../board/generateDock.ts';
import { createMediaNode } from '../board/mediaNode.ts';
import { storePoster } from '../videos/depictVideo.ts';
import { getHistoryDisplayEntryById } from './historyReads.ts';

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

/** The picture that represents an entry: for a model and a video their preview, or else what they were made from. */
export function pictureIdOf(entry: HistoryEntry): string | null | undefined {
  const { resultAssetId, previewAssetId, sourceAssetId, resultMime } = entry;
  if (!/^(video|model)\//.test(resultMime ?? '')) return resultAssetId;
  // Without a preview of their own, entries name the result again, or nothing.
  return previewAssetId && previewAssetId !== resultAssetId ? previewAssetId : sourceAssetId;
}

/** False when the picture is not there any more. */
export async function putOnBoard(canvas: BoardCanvasCore, entry: HistoryEntry): Promise<boolean> {
  const { resultAssetId: assetId } = entry;
  const isVideo = entry.resultMime?.startsWith('video/') === true;
  // The start frame can have another shape than the video.
  const poster = isVideo ? await storePoster(assetId, canvas.board.boardId).catch(() => null) : null;
  const pictureId = poster ?? pictureIdOf(entry);
  const node =
    assetId && pictureId
      ? await createMediaNode(canvas, {
          assetId,
          pictureId,
          mimeType: entry.resultMime ?? 'image/png',
          data: { historyId: entry.id, ...(entry.displayLabel && { label: entry.displayLabel }) },
        })
      : null;
  if (!node) return false;
  const targetBoardId = canvas.board.boardId;
  // People from outside the team only read the pictures of their own board, so this one must become a picture of it.
  const isReadable =
    !namesTeamBoard(targetBoardId) ||
    (await admitDocuments({ boardId: entry.boardId ?? '', scope: null }, { nodes: [node], targetBoardId }));
  if (!isReadable) return false;
  const added = canvas.edit([{ type: 'nodes.add', nodes: [node] }]);
  if (added.ok) canvas.select({ nodes: [node.id] });
  return added.ok;
}
