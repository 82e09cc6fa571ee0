import { useStore } from 'zustand';
import type { BoardNode } from '../../../shared/board/model.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { useNode } from '../regions/useNode.ts';
import { aiJobs } from '../run/jobs.ts';
import { findLayerOfJob } from './layerTarget.ts';

/** Returns the picture once the run has added its layer. `node` is null if no layer could be created. */
export function useLayeredNode(
  session: BoardSession | null,
  { nodeId, jobId }: { nodeId: string | null; jobId: string | null },
): { node: BoardNode | null; isPending: boolean } {
  const node = useNode(session, nodeId);
  // A job is acknowledged once its layer is saved, or if no layer can be created.
  const isSettled = useStore(aiJobs.store, ({ jobs }) => !jobs.has(jobId ?? ''));
  if (findLayerOfJob(node, jobId)) return { node, isPending: false };
  return { node: null, isPending: nodeId !== null && !isSettled };
}
