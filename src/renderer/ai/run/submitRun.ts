import type { AiSubmitResult } from '../../../shared/channels/ai.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import { currentExpectedUserId, type InvokeMain, invokeMain } from '../../bridge/index.ts';
import { aiToolOf } from '../tools/registry.ts';
import { teamScopeOf } from './teamScope.ts';
import type { Generation, JobIds } from './waitingNode.ts';

export interface RunRequest extends JobIds {
  generation: Generation;
  assets: ReadableAssets;
  /** The board for the result. Its team pays for the run. */
  boardId: ProjectId | null;
}

/** Prepares the pictures of a request on this computer. After a call of any other channel, the server may have the job. */
const PREPARATION = 'detail-edit:prepare-provider-input';

/** Sends the request of the run's tool. Never rejects. */
export async function submitRun(run: RunRequest): Promise<AiSubmitResult> {
  const { jobId, tempTaskId, generation, assets, boardId } = run;
  const { settings, source } = generation;
  let isSent = false;
  const invoke: InvokeMain = (channel, ...argument) => {
    isSent ||= channel !== PREPARATION;
    return invokeMain(channel, ...argument);
  };
  try {
    const expectedUserId = currentExpectedUserId() ?? '';
    const teamScope = (boardId && teamScopeOf(boardId)) || undefined;
    const request = { jobId, tempTaskId, boardId, expectedUserId, teamScope };
    const submit = aiToolOf(generation.tool)?.submit;
    if (!submit) throw codedError('ai_tool_unknown');
    return await submit({ request, settings, source, assets, invoke });
  } catch (error) {
    return { success: false, error: codeOf(error) ?? messageOf(error), notAccepted: !isSent };
  }
}
