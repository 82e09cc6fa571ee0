/** Actions for entries of the history. */
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import { finishOnBoard } from '../../board/assets/finishOnBoard.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { copyNodeFiles } from '../../board/clipboard/clipboardDocuments.ts';
import { type PendingAddition, startAddition } from '../../board/clipboard/pendingAdditions.ts';
import { generateDock, openDockWith } from '../board/generateDock.ts';
import { createMediaNode } from '../board/mediaNode.ts';
import { readCreateSettings } from '../tools/create.ts';
import { storePoster } from '../videos/depictVideo.ts';
import { nameOfEntry } from './historyList.ts';
import { getHistoryDisplayEntryById } from './historyReads.ts';
import { isModelEntry, isVideoEntry } from './saveEntries.ts';

/** Opens the dock with the prompt of the entry. Returns false if the entry has no prompt. */
export async function reusePrompt(entry: HistoryEntry): Promise<boolean> {
  // Lists only contain the prompt for entries of teams, so other entries are read again.
  const { userPrompt, engineModelId } = entry.prompt
    ? { userPrompt: entry.prompt, engineModelId: entry.engineId }
    : ((await getHistoryDisplayEntryById(entry.id)) ?? {});
  if (!userPrompt) return false;
  const { settings } = generateDock.getState();
  openDockWith(readCreateSettings({ ...settings, prompt: userPrompt, ...(engineModelId && { model: engineModelId }) }));
  return true;
}

/**
 * Returns the picture that represents an entry. For 3D models and videos, this is the preview, or else the source
 * picture.
 */
export function pictureIdOf(entry: HistoryEntry): string | null | undefined {
  const { resultAssetId, previewAssetId, sourceAssetId } = entry;
  if (!isModelEntry(entry) && !isVideoEntry(entry)) return resultAssetId;
  // Entries without a preview repeat the id of the result in this field, or leave it empty.
  return previewAssetId && previewAssetId !== resultAssetId ? previewAssetId : sourceAssetId;
}

/** Returns false if the picture no longer exists. */
export function putOnBoard(canvas: BoardCanvasCore, entry: HistoryEntry): Promise<boolean> {
  // Preparing a video takes seconds. Until then, undo cancels it. Otherwise, it would revert the edit before.
  const addition = startAddition(canvas.board);
  // The video would be missing if the user opened another board of the project meanwhile.
  return finishOnBoard(canvas, () => addEntry(canvas, entry, addition)).finally(addition.finish);
}

async function addEntry(canvas: BoardCanvasCore, entry: HistoryEntry, addition: PendingAddition): Promise<boolean> {
  const { resultAssetId: assetId } = entry;
  const isVideo = isVideoEntry(entry);
  const usualMime = isModelEntry(entry) ? 'model/gltf-binary' : 'image/png';
  // The aspect ratio of the start frame can differ from that of the video.
  const poster = isVideo ? await storePoster(assetId, canvas.board.boardId).catch(() => null) : null;
  const pictureId = poster ?? pictureIdOf(entry);
  const targetBoardId = canvas.board.boardId;
  // Without its job, a model can't be saved as FBX or OBJ. The server does not convert models of an account for a team.
  const canConvert = isModelEntry(entry) && namesTeamBoard(entry.boardId) === namesTeamBoard(targetBoardId);
  const modelJobId = canConvert ? entry.apiGenerationId : null;
  const node =
    assetId && pictureId
      ? await createMediaNode(canvas, {
          assetId,
          pictureId,
          mimeType: entry.resultMime || (isVideo ? 'video/mp4' : usualMime),
          data: { historyId: entry.id, fileName: nameOfEntry(entry), ...(modelJobId && { modelJobId }) },
        })
      : null;
  if (!node) return false;
  // Guests of a team can only read the pictures of their own board, so the picture must be copied to it. This is also
  // necessary if the entry names this board, because it may have been made on one that was deleted.
  if (namesTeamBoard(targetBoardId)) {
    // Results that were only saved in the history have no board, but belong to the account, which can copy them anyway.
    const source = { boardId: entry.boardId || targetBoardId, scope: null };
    const isCopied = await copyNodeFiles(source, { nodes: [node], targetBoardId }).then(
      () => true,
      (error) => console.warn('[history] an image could not be copied:', messageOf(error)),
    );
    if (!isCopied) return false;
  }
  if (addition.isCanceled()) return true;
  const added = canvas.edit([{ type: 'nodes.add', nodes: [node] }], addition.undo);
  if (added.ok) canvas.selectAdded({ nodes: [node.id] });
  return added.ok;
}
