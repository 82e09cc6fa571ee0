/** Stores seamless images that a window has made. */
import type { LocalResultAnswer, RefusedSubmit, SeamlessSubmitRequest } from '../../../../shared/channels/ai.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import { parseImageDataUrl, type TilePicture } from '../../../../shared/tiles/tileManagerRequest.ts';
import { errorTextForPage } from '../../../bridge/channelFailures.ts';
import { withAccountOf } from '../submits/requestAccount.ts';
import { type LocalResultHost, localResultHost, storeLocalResult } from './localResults.ts';

/**
 * Turns an image from a window into a stored local result. The request is checked and its data URL
 * decoded first; a failure there is answered through refused. After that, storeLocalResult
 * receives the job, the picture and two callbacks that build the entry and the completed event.
 * The second submit function stores nothing and only gives a fixed answer.
 */
const NAME = 'Seamless Pro';

export function createSeamlessSubmit(host: LocalResultHost = localResultHost) {
  return (payload: SeamlessSubmitRequest): Promise<LocalResultAnswer> =>
    withAccountOf(payload, host.session, async (account): Promise<LocalResultAnswer> => {
      const jobId = textOf(payload.jobId);
      if (!jobId) return refused('jobId missing');
      if (!payload.resultDataUrl) return refused('resultDataUrl missing');
      let picture: TilePicture;
      try {
        picture = parseImageDataUrl(payload.resultDataUrl, (text) => new Uint8Array(Buffer.from(text, 'base64')));
      } catch (error) {
        return refused(messageOf(error));
      }
      // An empty text becomes null, so the entry and the event hold null instead of an empty id.
      const [tempTaskId, boardId] = [textOf(payload.tempTaskId) || null, textOf(payload.boardId) || null];
      const sourceAssetId = textOf(payload.sourceAssetId) || null;
      try {
        const stored = await storeLocalResult(host, account, {
          job: { jobId, type: 'seamless', label: NAME, boardId, tempTaskId },
          picture,
          // The job id stands in for a missing source node here, while the completed event below
          // passes null in that case. Spreading false adds no key, so connectedNodes appears only
          // without a source asset.
          entry: () => ({
            type: 'SEAMLESS_PRO',
            engineId: 'gemini-3-pro',
            engineName: NAME,
            sourceAssetId,
            sourceNodeId: textOf(payload.sourceNodeId) || jobId,
            prompt: textOf(payload.prompt) || null,
            ...(!sourceAssetId && { connectedNodes: null }),
          }),
          // taskId is the id of the stored asset, not the job id.
          completed: ({ assetId, finalPath, historyId }) => ({
            type: 'seamless',
            label: NAME,
            tempTaskId,
            taskId: assetId,
            boardId,
            assetId,
            finalPath,
            historyId,
            sourceAssetId,
            sourceNodeId: textOf(payload.sourceNodeId) || null,
            resultMime: picture.mime,
            mimeType: picture.mime,
          }),
        });
        return { success: true, ...stored };
      } catch (error) {
        // Comes first, so that a changed account ends in this check's error and not in an answer
        // about the earlier account's job. The answer below lacks notAccepted because storing had
        // already begun.
        account.assertCurrent();
        return { success: false, error: errorTextForPage(error, 'seamless_texture_failed') };
      }
    });
}

/** Always refuses: the tool was removed, but older pages still call this channel. */
export function createSeamlessProSubmit({ session }: Pick<LocalResultHost, 'session'> = localResultHost) {
  return (payload: Pick<SeamlessSubmitRequest, 'expectedUserId'>): Promise<RefusedSubmit> =>
    withAccountOf(payload, session, () => ({
      success: false as const,
      error: 'seamless_pro_disabled',
      code: 'seamless_pro_disabled',
      message: 'Seamless Pro is disabled.',
    }));
}

/**
 * Used only for failures found before storeLocalResult is called.
 */
function refused(error: string): LocalResultAnswer {
  return { success: false, error, notAccepted: true };
}
