/** Handles "render:submit": every generation that starts from an image on a board and a prompt. */
import { isGptImage25 } from '../../../../shared/ai/gptImage25Options.ts';
import type { AiSubmitResult, RenderRequest } from '../../../../shared/channels/ai.ts';
import { codeOf } from '../../../../shared/errors/codedError.ts';
import type { ImageEditContext } from '../images/imageEditContext.ts';
import type { GeminiImageServerBridge } from './geminiImageServerBridge.ts';
import { buildRenderContext } from './renderPayloadBuilder.ts';
import { withAccountOf } from './requestAccount.ts';
import type { SubmitHost } from './submitHost.ts';

/**
 * Builds the context, then lets the model decide which of the two bridge functions submits it.
 */
export function createRenderSubmit(host: Pick<SubmitHost, 'session'>, bridge: GeminiImageServerBridge) {
  return async (request: RenderRequest): Promise<AiSubmitResult> => {
    // Tells a request that was turned away before the callback ran from one that failed inside it.
    // Only the first kind surely sent nothing.
    let isStarted = false;
    const answer = await withAccountOf<AiSubmitResult>(request, host.session, async (account) => {
      isStarted = true;
      let context: ImageEditContext;
      try {
        context = await buildRenderContext(request, account);
      } catch (error) {
        // A changed account takes precedence over whatever error the context raised.
        account.assertCurrent();
        const code = codeOf(error);
        // Only errors with a code are expected refusals. Others are thrown on, so that they don't
        // look like an invalid request.
        if (!code) throw error;
        return { success: false, error: code, notAccepted: true };
      }
      const submit = isGptImage25(context.model)
        ? bridge.handleGptImage25ServerSubmit
        : bridge.handleGeminiImageServerSubmit;
      // A bridge function that returns null or undefined has not submitted the job, and the fixed
      // answer takes its place.
      return (await submit(context)) ?? SERVER_REQUIRED;
    });
    // An answer from inside the callback keeps its own notAccepted, because the job may have
    // reached the server by then.
    return isStarted || answer.success ? answer : { ...answer, notAccepted: true };
  };
}

const SERVER_REQUIRED: AiSubmitResult = {
  success: false,
  error: 'paid_ai_server_required',
  code: 'paid_ai_server_required',
  message: 'Image generation requires the configured paid AI server.',
  serverBacked: true,
  notAccepted: true,
};
