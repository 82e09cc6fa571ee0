/** Saves the results of tools that run in the window. */
import { mimeToExt } from '../../../../shared/assets/assetMimeUtils.ts';
import type { PlainRecord, Size } from '../../../../shared/board/model.ts';
import type { HistorySaveAnswer } from '../../../../shared/channels/history.ts';
import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import type { HistoryEntryDraft } from '../../../../shared/history/historyEntry.ts';
import { genId } from '../../../../shared/history/historyFields.ts';
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';
import type { OpenBoard } from '../../../board/store/openBoard.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { textOf } from '../../../locales/index.ts';
import { addToast } from '../../../ui/index.ts';
import { refreshHistoryLists } from '../../history/historyList.ts';
import { addResult, type WindowResult } from '../../run/addResult.ts';
import { failureText } from '../../run/failures.ts';
import { discardPicture, savePicture } from '../../run/storePicture.ts';
import { type AiTool, aiToolOf } from '../../tools/registry.ts';
import { isSourceFailure, type SourcePicture, sourceFailureText, sourceFor } from '../source/sourcePicture.ts';
import { showToolResult } from './toolState.ts';
import { boardForResult, finishBeforeClosing } from './useResultBoard.ts';
import type { ToolSession } from './useTool.ts';

export interface MadePicture extends Size {
  file: Blob;
  /** What the user has chosen, as text for the search of the history. */
  prompt?: string;
}

/** Stores the result and shows it beside its source. If that fails, the settings stay unchanged. */
export async function saveResult(
  session: ToolSession,
  settings: PlainRecord,
  make: () => Promise<MadePicture>,
): Promise<void> {
  const { tool, source } = session;
  if (!source) return;
  try {
    const board = boardForResult(session.board)?.board ?? null;
    const boardId = board?.boardId ?? null;
    const assetId = await finishBeforeClosing(boardId, () =>
      storeResult({ tool: tool.id, source, settings, make, board }),
    );
    const shown = { kind: 'made', assetId, boardId, source } as const;
    showToolResult(tool.id, session, { settings, shown });
  } catch (error) {
    console.warn('[ai] a result could not be saved:', messageOf(error));
    const message = isSourceFailure(error)
      ? sourceFailureText(error)
      : failureText(messageOf(error), 'aiTools:result.notStored');
    addToast({ type: 'error', message });
  }
}

export interface StoredResult {
  /** The id of the tool. */
  tool: string;
  source: SourcePicture;
  settings: PlainRecord;
  make: () => Promise<MadePicture>;
  /** The board for the result, or null to add it to the history only. */
  board: OpenBoard | null;
  place?: WindowResult['place'];
  merge?: WindowResult['merge'];
}

/** Adds the result to the board and to the history. Returns the id of the picture. */
export async function storeResult(result: StoredResult): Promise<string> {
  const { tool: id, source, settings, make, board, place, merge } = result;
  const tool = aiToolOf(id);
  const [type] = tool?.historyTypes ?? [];
  if (!tool || !type) throw codedError('ai_tool_unknown');
  const boardId = board?.boardId ?? null;
  const { file, prompt, ...natural } = await make();
  // Store the result last: without its source, it would be uploaded, but appear nowhere.
  const sourceAssetId = await sourceFor(source, boardId, id);
  const stored = await savePicture(file, { boardId, feature: id });
  // The server writes the history of a team itself, but only for results of its own jobs.
  const historyId = namesTeamBoard(boardId) ? null : genId();
  const sourceNodeId = source.boardId === boardId ? source.nodeId : null;
  const { assetId, mimeType } = stored;
  let nodeId: string | null = null;
  try {
    nodeId =
      board &&
      addResult(board, {
        tool: id,
        settings,
        source: { assetId: sourceAssetId, nodeId: sourceNodeId },
        saved: { assetId, mimeType },
        natural,
        place,
        merge,
        fileName: `${titleOf(source) || textOf(tool.label)}.${mimeToExt(mimeType)}`,
        ...(historyId && { historyId }),
      });
  } catch (error) {
    await discardPicture(stored);
    throw error;
  }
  if (!historyId) return assetId;
  const saved = await addToHistory(tool, {
    id: historyId,
    settings,
    boardId,
    nodeId,
    sourceAssetId,
    sourceNodeId,
    resultAssetId: assetId,
    resultMime: mimeType,
    prompt,
  });
  // If the server can't be reached, the main process sends the entry later.
  if (!saved.cache.success && !board) throw codedError(saved.reason ?? 'history_not_saved');
  return assetId;
}

type HistoryResult = Pick<
  HistoryEntryDraft,
  'id' | 'boardId' | 'nodeId' | 'sourceAssetId' | 'sourceNodeId' | 'resultAssetId' | 'resultMime' | 'prompt'
> & { settings: PlainRecord };

export async function addToHistory(
  { historyTypes: [type], historyFeatures }: AiTool,
  { settings, ...result }: HistoryResult,
): Promise<HistorySaveAnswer> {
  if (!type) throw codedError('ai_tool_unknown');
  const feature = historyFeatures && { historyFeature: historyFeatures[0] };
  const entry = { ...result, type, status: 'success', ...feature, options: { settings } } as const;
  const saved = await invokeMain('history:save', { entry });
  refreshHistoryLists();
  return saved;
}

/** Most sources are named after their files, so the extension is removed. */
function titleOf({ name }: SourcePicture): string {
  return name.replace(/\.(png|jpe?g|webp|avif|heic|gif|bmp|tiff?)$/i, '');
}
