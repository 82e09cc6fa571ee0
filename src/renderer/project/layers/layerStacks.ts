/** The layer store of the account, or of a team board. Answers for an account that has signed out are dropped. */

import { createSingleFlight } from '../../../shared/async/singleFlight.ts';
import type { LayerStackOperation } from '../../../shared/channels/layerStack.ts';
import { codedError, codeOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { isValidLayerStack, type LayerStack } from '../../../shared/layers/layerStack.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import { adoptLayerStack, layerStacksOf } from '../../board/clipboard/layerStacks.ts';
import { captureAccountScope, type InvokeMain, invokeMain, isAccountScopeCurrent } from '../../bridge/index.ts';

type Stack = Omit<LayerStack, 'version'>;
type NewStack = Extract<LayerStackOperation, { operation: 'create' }>;

const reads = createSingleFlight<Stack | null>();

/**
 * Sends a request that returns a stack. Returns null if there is none, or if the account has changed meanwhile. Rejects
 * with the server's error code.
 */
export async function requestLayerStack(
  boardId: ProjectId,
  operation: Exclude<LayerStackOperation, { operation: 'listBySources' }>,
  invoke: InvokeMain = invokeMain,
): Promise<Stack | null> {
  const scope = captureAccountScope();
  const { userId } = scope;
  if (!userId) return null;
  const team = namesTeamBoard(boardId) ? { teamBoardId: boardId } : {};
  const answer = await invoke('layer-stack:request', { ...operation, ...team, expectedUserId: userId });
  if (!isAccountScopeCurrent(scope)) return null;
  if (!answer.ok) throw codedError(answer.code, { status: answer.status });
  const { result } = answer;
  if (result === null) return null;
  if (!isValidLayerStack(result)) throw codedError('layer_stack_response_invalid');
  return adoptLayerStack({ userId, boardId }, result);
}

/** Returns the default stack of an image, which all copies of the image share. */
export async function openDefaultLayerStack(boardId: ProjectId, sourceAssetId: string): Promise<Stack | null> {
  const { userId } = captureAccountScope();
  if (!userId || !sourceAssetId) return null;
  return reads.run(JSON.stringify([userId, boardId, 'open', sourceAssetId]), async () => {
    const stack = await requestLayerStack(boardId, { operation: 'open', sourceAssetId });
    if (!stack) layerStacksOf({ userId, boardId }).defaults.set(sourceAssetId, null);
    return stack;
  });
}

export async function loadLayerStack(
  boardId: ProjectId,
  stackId: string,
  versionLayerId: string | null = null,
): Promise<Stack | null> {
  const { userId } = captureAccountScope();
  return reads.run(JSON.stringify([userId, boardId, stackId, versionLayerId]), () =>
    requestLayerStack(boardId, { operation: 'get', stackId, versionLayerId }),
  );
}

/** Creates the default stack. If another computer has just created it, returns that one. */
export async function createOrOpenDefaultLayerStack(
  boardId: ProjectId,
  stack: Omit<NewStack, 'operation'>,
): Promise<Stack | null> {
  try {
    return await requestLayerStack(boardId, { operation: 'create', ...stack });
  } catch (error) {
    if (codeOf(error) !== 'layer_stack_default_conflict') throw error;
    const existing = await openDefaultLayerStack(boardId, stack.sourceAssetId);
    if (!existing) throw codedError('layer_stack_not_found');
    return existing;
  }
}
