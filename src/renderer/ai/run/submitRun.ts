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
  /** The server may have the job from an earlier request, so only the server can cancel it. */
  isRetry: boolean;
}

/** Prepares the pictures of a request on this computer. After a call of any other channel, the server may have the job. */
const PREPARATION = 'detail-edit:prepare-provider-input';

/** Runs whose request is still being prepared in this window, for example by a model that runs here. */
const unsentRuns = new Set<string>();

/** Returns false if the request was already sent. The server must then cancel the job. */
export const withdrawUnsentRun = (jobId: string): boolean => unsentRuns.delete(jobId);

/** Sends the request of the run's tool. Never rejects. */
export async function submitRun(run: RunRequest): Promise<AiSubmitResult> {
  const { jobId, tempTaskId, generation, assets, boardId, isRetry } = run;
  const { settings, source } = generation;
  let isSent = false;
  if (!isRetry) unsentRuns.add(jobId);
  const invoke: InvokeMain = async (channel, ...argument) => {
    if (!isRetry && !isSent && !unsentRuns.has(jobId)) throw codedError('ai_request_withdrawn');
    if (channel !== PREPARATION) {
      isSent = true;
      unsentRuns.delete(jobId);
    }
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
  } finally {
    unsentRuns.delete(jobId);
  }
}
