/** The result on a tool page, and its use as the source of another tool. */

import type { ProjectId } from '../../../../shared/ids.ts';
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';
import { pictureOf } from '../../../board/nodes/picture/pictureOf.ts';
import { textOf } from '../../../locales/index.ts';
import { openBoards } from '../../../project/index.ts';
import { useLayeredNode } from '../../layers/useLayeredNode.ts';
import { useRunState } from '../../run/useRunState.ts';
import { type SourcePicture, sourceOfNode } from '../source/sourcePicture.ts';
import { useLoadedAsset } from '../viewer/useLoadedAsset.ts';
import { sourceOfEntry } from './openTool.ts';
import type { ToolSession } from './useTool.ts';

export interface ToolResult {
  assetId: string;
  /** The board that contains the result. */
  boardId: ProjectId | null;
  /** The id of the job that made the result. */
  jobId: string | null;
  source: SourcePicture | null;
}

/** Returns null while the page shows the source, or a run that has no result yet. */
export function useShownResult({ shown }: Pick<ToolSession, 'shown'>): ToolResult | null {
  const run = useRunState(shown?.kind === 'run' ? shown.jobId : null);
  if (shown?.kind === 'made') return { ...shown, jobId: null };
  if (shown?.kind === 'entry') {
    const { resultAssetId, apiGenerationId, boardId = null } = shown.entry;
    // Results on a team board can only be read through that board, even if they were removed from it.
    const readThrough = namesTeamBoard(boardId) ? boardId : null;
    const found = { assetId: resultAssetId ?? '', boardId: readThrough, jobId: apiGenerationId ?? null };
    return { ...found, source: sourceOfEntry(shown.entry) };
  }
  return shown && run?.kind === 'done' ? { ...shown, assetId: run.assetId } : null;
}

/**
 * Returns the result as the user gets it. If it is a layer, this is the whole picture: the AI may return a smaller one.
 * Returns null while the layer is being added.
 */
export function useResultPicture(session: ToolSession, result: ToolResult): SourcePicture | null {
  const { shown } = session;
  const board = openBoards.get(result.boardId ?? '') ?? null;
  const nodeId = (shown?.kind === 'run' && shown.nodeId) || null;
  const { node, isPending } = useLayeredNode(board, { nodeId, jobId: result.jobId });
  const layered = useLoadedAsset(board, node && pictureOf(node).assetId, async () =>
    board && node ? sourceOfNode(board, node) : null,
  );
  if (isPending || layered === 'missing') return null;
  return node ? layered : sourceOfResult(session, result);
}

/** Returns the result as the source of another tool. */
export function sourceOfResult({ tool }: ToolSession, { assetId, boardId }: ToolResult): SourcePicture {
  return { assetId, name: textOf(tool.label), boardId, nodeId: null };
}
