/** The result on a tool page, and its use as the source of another tool. */

import type { ProjectId } from '../../../../shared/ids.ts';
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';
import { textOf } from '../../../locales/index.ts';
import { useRunState } from '../../run/useRunState.ts';
import type { SourcePicture } from '../source/sourcePicture.ts';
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

export type PictureResult = Pick<ToolResult, 'assetId' | 'boardId' | 'source'>;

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

/** Returns the result as the source of another tool. */
export function sourceOfResult({ tool }: ToolSession, { assetId, boardId }: PictureResult): SourcePicture {
  return { assetId, name: textOf(tool.label), boardId, nodeId: null };
}
