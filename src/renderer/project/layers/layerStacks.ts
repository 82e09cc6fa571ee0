/** The layer store of the account, or of a team board. Answers for an account that has signed out are dropped. */
import { createSingleFlight } from '../../../shared/async/singleFlight.ts';
import type { LayerStackOperation } from '../../../shared/channels/layerStack.ts';
import { codedError, codeOf } from '../../../shared/errors/codedError.ts';
import { isValidLayerStack, type LayerStack } from '../../../shared/layers/layerStack.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import { adoptLayerStack, layerStacksOf } from '../../board/clipboard/layerStacks.ts';
import { captureAccountScope, type InvokeMain, invokeMain, isAccountScopeCurrent } from '../../bridge/index.ts';

type Stack = Omit<LayerStack, 'version'>;
type NewStack = Extract<LayerStackOperation, { operation: 'create' }>;

const reads = createSingleFlight<Stack | null>();

/**
 * Sends an operation that answers a stack. Null if there is none, or if the account has changed meanwhile. Failures have
 * the code of the server.
 */
export async function requestLayerStack(
  boardId: string,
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

/** The default stack of a picture, which all its copies share. */
export async function openDefaultLayerStack(boardId: string, sourceAssetId: string): Promise<Stack | null> {
  const { userId } = captureAccountScope();
  if (!userId || !sourceAssetId) return null;
  return reads.run(JSON.stringify([userId, boardId, 'open', sourceAssetId]), async () => {
    const stack = await requestLayerStack(boardId, { operation: 'open', sourceAssetId });
    if (!stack) layerStacksOf({ userId, boardId }).defaults.set(sourceAssetId, null);
    return stack;
  });
}

export async function loadLayerStack(
  boardId: string,
  stackId: string,
  versionLayerId: string | null = null,
): Promise<Stack | null> {
  const { userId } = captureAccountScope();
  return reads.run(JSON.stringify([userId, boardId, stackId, versionLayerId]), () =>
    requestLayerStack(boardId, { operation: 'get', stackId, versionLayerId }),
  );
}

/** Another computer may have created the default stack of the picture a moment ago; then this answers that stack. */
export async function createOrOpenDefaultLayerStack(
  boardId: string,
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
