import type { AiSubmitResult } from '../../../shared/channels/ai.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import { currentExpectedUserId, invokeMain } from '../../bridge/index.ts';
import { aiToolOf } from '../tools/registry.ts';
import { SOURCE_MISSING } from '../tools/tool.ts';
import { teamScopeOf } from './teamScope.ts';
import type { Generation, JobIds } from './waitingNode.ts';

export interface RunRequest extends JobIds {
  generation: Generation;
  assets: ReadableAssets;
  /** The board for the result. Its team pays for the run. */
  boardId: string | null;
}

const TOOL_UNKNOWN = 'ai_tool_unknown';
/** These errors occur before the request is sent. After any other error, the server may have received the job. */
const NOT_SENT: readonly unknown[] = [SOURCE_MISSING, TOOL_UNKNOWN];

/** Sends the request of the run's tool. Never rejects. */
export async function submitRun(run: RunRequest): Promise<AiSubmitResult> {
  const { jobId, tempTaskId, generation, assets, boardId } = run;
  const { settings, source } = generation;
  try {
    const expectedUserId = currentExpectedUserId() ?? '';
    const teamScope = (boardId && teamScopeOf(boardId)) || undefined;
    const request = { jobId, tempTaskId, boardId, expectedUserId, teamScope };
    const submit = aiToolOf(generation.tool)?.submit;
    if (!submit) throw codedError(TOOL_UNKNOWN);
    return await submit({ request, settings, source, assets, invoke: invokeMain });
  } catch (error) {
    const code = codeOf(error);
    return { success: false, error: code ?? messageOf(error), notAccepted: NOT_SENT.includes(code) };
  }
}
