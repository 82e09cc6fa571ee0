/** Handles "text-to-image:submit". */
import { PRODUCTS } from '../../../../shared/ai/featureNameRegistry.ts';
import type { AiSubmitResult, TextToImageRequest } from '../../../../shared/channels/ai.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { textToImageJobs } from '../jobs/watching/textToImageJobs.ts';
import type { GeminiImageServerBridge } from './geminiImageServerBridge.ts';
import { failedSubmit, submitJob } from './jobSubmit.ts';
import { buildNanoBananaTextToImageContext } from './nanoBananaContext.ts';
import { type RequestAccount, withAccountOf } from './requestAccount.ts';
import type { SubmitHost } from './submitHost.ts';
import {
  buildTextToImageSubmitPayload,
  NANO_TEXT_TO_IMAGE_MODEL,
  type TextToImagePayload,
} from './textToImagePayload.ts';

const LABEL = PRODUCTS.imgCreate;
const TRANSPORT = { name: 'text-to-image:submit', kind: textToImageJobs, route: 'text-to-image' } as const;

/**
 * Builds the handler around two routes: most models go to the text-to-image route through
 * submitJob, and one goes through the bridge.
 */
export function createTextToImageSubmit(
  host: SubmitHost,
  bridge: Pick<GeminiImageServerBridge, 'handleGeminiImageServerSubmit'>,
) {
  const { session, server } = host;

  return (request: TextToImageRequest): Promise<AiSubmitResult> =>
    withAccountOf(request, session, async (account) => {
      let payload: TextToImagePayload;
      // Building the payload also validates the request. Its errors become refusals with
      // notAccepted, since nothing has been sent at this point.
      try {
        payload = buildTextToImageSubmitPayload(request, account);
      } catch (error) {
        // The error may carry the model concerned. If it doesn't, the refusal leaves the field
        // out.
        const { model } = error as { model?: string };
        return refused(codeOf(error) ?? 'text_to_image_submit_failed', messageOf(error), model);
      }
      // Follows the validation, so an invalid request gets its own error even without a configured
      // server.
      if (!server.isConfigured()) {
        return refused('text_to_image_server_not_configured', `${LABEL} needs the paid AI server URL.`);
      }
      if (payload.model === NANO_TEXT_TO_IMAGE_MODEL) return submitAsImageEdit(request, payload, account);
      const submitted = await submitJob(TRANSPORT, payload, account, host);
      // Every other outcome already carries a finished answer. Only a failure still needs one, for
      // which the values below are the fallback.
      if (submitted.kind !== 'failed') return submitted.answer;
      return failedSubmit(submitted, { error: 'text_to_image_submit_failed', message: `${LABEL} failed.` });
    });

  /** This model runs in the image-edit pipeline, so its requests can have references. */
  async function submitAsImageEdit(
    request: TextToImageRequest,
    payload: TextToImagePayload,
    account: RequestAccount,
  ): Promise<AiSubmitResult> {
    try {
      const context = await buildNanoBananaTextToImageContext(request, payload, account);
      const answer = await bridge.handleGeminiImageServerSubmit(context);
      const message = `${LABEL} needs the paid AI server URL.`;
      // The bridge returns no answer if it didn't handle the request, which is reported like a
      // missing server.
      return answer ?? refused('text_to_image_server_not_configured', message, payload.model);
    } catch (error) {
      // Throws if the account has changed, so that the failure of one account isn't returned as an
      // answer to the next.
      account.assertCurrent();
      const message = messageOf(error) || `${LABEL} failed.`;
      // Leaves out notAccepted, unlike refused(), because the bridge may have sent the request
      // before the error occurred.
      return {
        success: false,
        error: codeOf(error) ?? 'text_to_image_nano_submit_failed',
        message,
        serverBacked: true,
      };
    }
  }
}

/**
 * For failures before anything was sent: notAccepted tells the caller that no job exists. An
 * undefined or empty model adds no field.
 */
function refused(error: string, message: string, model?: string): AiSubmitResult {
  return { success: false, error, message, serverBacked: true, notAccepted: true, ...(model && { model }) };
}
