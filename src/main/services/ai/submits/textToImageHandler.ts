/** "text-to-image:submit": a picture from words. */
import { PRODUCTS } from '../../../../shared/ai/featureNameRegistry.ts';
import type { AiSubmitResult, TextToImageRequest } from '../../../../shared/channels/ai.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { failedSubmit, isRefusal, type JobRoad, submitJob } from './jobSubmit.ts';
import { withAccountOf } from './requestAccount.ts';
import type { SubmitHost } from './submitHost.ts';
import { buildTextToImageSubmitPayload, type TextToImagePayload } from './textToImagePayload.ts';

const LABEL = PRODUCTS.imgCreate;

export function createTextToImageSubmit({ session, server, watchers, lifecycle }: SubmitHost) {
  const road: JobRoad<TextToImagePayload> = {
    name: 'text-to-image:submit',
    submit: server.submitTextToImageJob,
    watch: watchers.watchServerTextToImageJob,
  };

  return (request: TextToImageRequest): Promise<AiSubmitResult> =>
    withAccountOf(request, session, async (account) => {
      let payload: TextToImagePayload;
      try {
        payload = buildTextToImageSubmitPayload(request, account);
      } catch (error) {
        const { model } = error as { model?: string };
        return refused(codeOf(error) ?? 'text_to_image_submit_failed', messageOf(error), model);
      }
      if (!server.isConfigured()) {
        return refused('text_to_image_server_not_configured', `${LABEL} needs the paid AI server URL.`);
      }
      if (payload.ownerScope && !writeTeamRow(payload, 'pending')) {
        return refused('team_ai_local_receipt_failed', 'Could not save the Team job before submitting.');
      }
      const submitted = await submitJob(road, payload, account, server);
      if (submitted.kind !== 'failed') return submitted.answer;
      const { error } = submitted;
      if (payload.ownerScope && (isRefusal(error) || codeOf(error) === 'team_ai_runtime_disabled')) {
        writeTeamRow(payload, 'failed', codeOf(error) ?? 'team_ai_submit_rejected');
      }
      return failedSubmit(submitted, { error: 'text_to_image_submit_failed', message: `${LABEL} failed.` });
    });

  /** Before the submit, so that no job of a team is on the server alone. */
  function writeTeamRow(payload: TextToImagePayload, status: 'pending' | 'failed', error?: string): boolean {
    const { jobId: id = '', boardId, tempTaskId, ownerUserId: userId } = payload;
    const row = {
      id,
      type: 'team_text_to_image',
      userId,
      boardId,
      tempTaskId,
      status,
      error,
      ack: status === 'failed',
    };
    return lifecycle.upsertLocalJobCache(row, 'text-to-image submit').ok;
  }
}

function refused(error: string, message: string, model?: string): AiSubmitResult {
  return { success: false, error, message, serverBacked: true, notAccepted: true, ...(model && { model }) };
}
