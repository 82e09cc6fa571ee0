/** Adds the result of a tool page to its picture as a layer. */
import type { BoardNode, PlainRecord } from '../../../shared/board/model.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { showToolResult } from '../kit/page/toolState.ts';
import type { ToolSession } from '../kit/page/useTool.ts';
import { startRun } from '../run/runs.ts';
import { canHaveLayers, type prepareLayer } from './newLayer.ts';

export interface LayerPlace {
  board: BoardSession;
  node: BoardNode;
}

export type PreparedLayer = Awaited<ReturnType<typeof prepareLayer>>;

/**
 * Returns the node to which the result can be added as a layer. Returns null if there is none or if it accepts no
 * layers.
 */
export function layerNodeOf({ source, board: { session } }: ToolSession): LayerPlace | null {
  if (!session || session.viewOnly || source?.boardId !== session.boardId) return null;
  const node = session.board.store.getState().content.nodes.find(({ id }) => id === source.nodeId);
  return node && canHaveLayers(session, node) ? { board: session, node } : null;
}

/** Starts the tool and shows its progress. Returns the job id, or null if the run could not be started. */
export async function startLayerRun(
  session: ToolSession,
  { settings, layer, place }: { settings: PlainRecord; layer: PreparedLayer; place: LayerPlace },
): Promise<string | null> {
  const { id: tool } = session.tool;
  const { boardId, assets } = place.board;
  const destination = { ...layer.destination, isUnseen: true };
  const jobId = await startRun({ tool, settings, assets, ...layer, destination });
  const shown = { kind: 'run', boardId, source: session.source, nodeId: place.node.id } as const;
  if (jobId) showToolResult(tool, session, { settings, shown: { ...shown, jobId } });
  return jobId;
}
