/**
 * Runs whose results are not new nodes on a board. They are saved on this computer before their job is submitted, so that
 * their results can still be placed after a crash.
 */
import type { PlainRecord } from '../../../shared/board/model.ts';
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { listDrafts } from '../../platform/drafts/draftDatabase.ts';
import { createDrafts } from '../../platform/drafts/drafts.ts';
import type { FeatureDestination, WindowDestination } from './destinations.ts';
import type { Generation, JobIds } from './waitingNode.ts';

export interface SavedRun extends JobIds {
  generation: Generation;
  destination: WindowDestination | FeatureDestination;
  /** True if the result was placed and only the acknowledgement is missing. */
  isPlaced?: boolean;
}

const KIND = 'ai-run';

export const savedRuns = createDrafts(KIND);

export async function listSavedRuns(userId: string): Promise<SavedRun[]> {
  const ids = (await listDrafts(userId)).flatMap(([, kind, jobId]) => (kind === KIND ? [jobId] : []));
  const runs = await Promise.all(ids.map(async (jobId) => readSavedRun(await savedRuns.of(jobId).read())));
  return runs.filter((run) => run !== null);
}

export function boardOfRun({ destination }: Pick<SavedRun, 'destination'>): string | null {
  return destination.kind === 'feature' ? destination.boardId : null;
}

/** Returns null for what this release cannot read. */
export function readSavedRun(saved: unknown): SavedRun | null {
  const { jobId, tempTaskId, generation, destination, isPlaced } = recordOf(saved);
  const { tool, settings, source } = recordOf(generation);
  const { kind, name, target, boardId, nodeId: itemId } = recordOf(destination);
  if (!textOf(jobId) || !textOf(tempTaskId) || !textOf(tool) || (kind !== 'window' && !textOf(name))) return null;
  const { nodeId, assetId } = recordOf(source);
  return {
    jobId: textOf(jobId),
    tempTaskId: textOf(tempTaskId),
    generation: {
      tool: textOf(tool),
      settings: recordOf(settings) as PlainRecord,
      source: textOf(assetId) ? { nodeId: textOf(nodeId), assetId: textOf(assetId) } : null,
    },
    destination:
      kind === 'window'
        ? { kind }
        : {
            kind: 'feature',
            name: textOf(name),
            target: recordOf(target) as PlainRecord,
            boardId: textOf(boardId) || null,
            nodeId: textOf(itemId) || null,
          },
    isPlaced: isPlaced === true,
  };
}
