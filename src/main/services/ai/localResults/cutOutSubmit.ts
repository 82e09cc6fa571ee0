/** Stores images whose background a window has removed. */

import { hasImageMagicForMime } from '../../../../shared/assets/imageSignatures.ts';
import type { CutOutResultRequest, LocalResultAnswer } from '../../../../shared/channels/ai.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';
import { errorTextForPage } from '../../../bridge/channelFailures.ts';
import { bytesOf, copyOf } from '../../../utils/byteSlices.ts';
import { withAccountOf } from '../submits/requestAccount.ts';
import { type LocalResultHost, localResultHost, storeLocalResult } from './localResults.ts';

const NAME = 'ZA Ruzurar Uda';
const ENGINE = 'isnet-general-use';
/** This type is separate from the server's jobs, which must be acknowledged on the server. */
const LOCAL_TYPE = 'bg_remove_local';
const MIME = 'image/png';

/**
 * Returns the handler for one host. Checks come first and answer with a refusal; only a request
 * that passes them reaches storeLocalResult, which opens the job row.
 */
export function createCutOutSubmit(host: LocalResultHost = localResultHost) {
  return (payload: CutOutResultRequest): Promise<LocalResultAnswer> =>
    withAccountOf(payload, host.session, async (account): Promise<LocalResultAnswer> => {
      const jobId = textOf(payload.jobId);
      const bytes = bytesOf(payload.resultBytes);
      // Empty task and board ids become null, whereas an empty source node id stays an empty text.
      const [tempTaskId, boardId] = [textOf(payload.tempTaskId) || null, textOf(payload.boardId) || null];
      const [sourceAssetId, sourceNodeId] = [textOf(payload.sourceAssetId), textOf(payload.sourceNodeId)];
      if (!jobId || !sourceAssetId) return refused('missing_source_asset');
      // Looks at the leading bytes themselves, so data that is not a PNG is refused before a job
      // exists.
      if (!bytes || !hasImageMagicForMime(bytes, MIME)) return refused('invalid_result_picture');
      // The server writes the team history, and only for jobs that it has run.
      if (payload.teamScope || namesTeamBoard(boardId)) return refused('team_ai_scope_invalid');
      try {
        // The bytes are copied while the arguments are built, so a failed copy leaves no job row.
        // Later failures are recorded on the row by storeLocalResult before it throws again.
        const stored = await storeLocalResult(host, account, {
          job: { jobId, type: LOCAL_TYPE, label: NAME, boardId, tempTaskId },
          picture: { bytes: await copyOf(bytes), mime: MIME },
          entry: () => ({ type: 'BG_REMOVER', engineId: ENGINE, engineName: NAME, sourceAssetId, sourceNodeId }),
          completed: ({ assetId, finalPath, historyId }) => ({
            type: LOCAL_TYPE,
            label: NAME,
            tempTaskId,
            taskId: assetId,
            boardId,
            assetId,
            finalPath,
            historyId,
            sourceAssetId,
            sourceNodeId,
            resultMime: MIME,
            mimeType: MIME,
          }),
        });
        return { success: true, ...stored };
      } catch (error) {
        // If the account has changed meanwhile, this throws, and the storage error is not returned
        // to the new account.
        account.assertCurrent();
        return { success: false, error: errorTextForPage(error, 'cut_out_failed') };
      }
    });
}

/**
 * The notAccepted flag marks requests turned down before storing began. Errors from the storing
 * itself are answered without it.
 */
function refused(error: string): LocalResultAnswer {
  return { success: false, error, notAccepted: true };
}
