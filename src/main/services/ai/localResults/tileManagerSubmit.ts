/** Stores tile patterns that a window has drawn, for the user or for the team that owns the board. */
import type { LocalResultAnswer, TileManagerSubmitRequest } from '../../../../shared/channels/ai.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';
import {
  buildTileManagerCompletedEvent,
  normalizeTileManagerRequest,
  type TileManagerRequest,
  tileSourceProvenance,
} from '../../../../shared/tiles/tileManagerRequest.ts';
import { errorTextForPage } from '../../../bridge/channelFailures.ts';
import { withAccountOf } from '../submits/requestAccount.ts';
import { type LocalResultHost, localResultHost, storeLocalResult } from './localResults.ts';
import { createTeamTileSubmit, type TeamTileSubmit } from './teamTileSubmit.ts';

/**
 * Checks a tile request, decodes its picture and chooses where it is stored. Requests with a sign
 * of a team go to the function from teamTileSubmit.ts; the others go to storeLocalResult, with
 * callbacks for the entry and the completed event. Failures found before this choice are answered
 * through refused, while a failure of storeLocalResult gives an answer without notAccepted.
 */
const VERSION = 'tile-manager-v1';
const MODEL = 'local-tile-render';
const NAME = 'Tile Manager';

/**
 * The default team function gets the same host, so both ways report jobs through one lifecycle.
 */
export function createTileManagerSubmit(
  host: LocalResultHost = localResultHost,
  submitForTeam: TeamTileSubmit = createTeamTileSubmit(host),
) {
  return (payload: TileManagerSubmitRequest): Promise<LocalResultAnswer> =>
    withAccountOf(payload, host.session, async (account): Promise<LocalResultAnswer> => {
      const jobId = textOf(payload.jobId);
      if (!jobId) return refused('jobId missing');
      let request: TileManagerRequest;
      try {
        request = normalizeTileManagerRequest(payload, (text) => new Uint8Array(Buffer.from(text, 'base64')));
      } catch (error) {
        // The error's code, if it has one, goes to the page as status beside the message.
        return refused(messageOf(error), codeOf(error));
      }
      const { boardId, source, settings, output, result } = request;
      if (!source.assetId) return refused('source asset missing');
      if (!boardId) return refused('board id missing');
      if (!source.nodeId) return refused('source node missing');
      // One sign is enough, so a request that names a team board without a team scope isn't stored
      // as the user's own; readScope refuses it instead. The checks above come first because the
      // team recipe also needs the source asset and node.
      if (payload.teamScope || payload.ownerScope === 'organization' || namesTeamBoard(boardId)) {
        return submitForTeam({ payload, request, account });
      }
      const { mime, bytes, dataUrl } = result;
      try {
        const stored = await storeLocalResult(host, account, {
          job: { jobId, type: 'tile_manager', label: NAME, boardId, tempTaskId: textOf(payload.tempTaskId) || null },
          picture: result,
          // Asynchronous because the origin must be looked up. It receives the asset id and path
          // of the stored picture, which the options repeat.
          entry: async ({ assetId, finalPath }) => ({
            type: 'TILE_MANAGER',
            engineId: MODEL,
            engineName: NAME,
            sourceAssetId: source.assetId,
            sourceNodeId: source.nodeId,
            options: {
              tileManagerVersion: VERSION,
              actualProvider: 'local',
              actualModel: MODEL,
              actualEndpoint: MODEL,
              sourceAssetId: source.assetId,
              sourceHistoryId: source.historyId,
              sourceProvenance: await provenanceOf(host, source.historyId),
              settings,
              output,
              finalPath,
              providerOutput: { mime, bytes: bytes.length, resultAssetId: assetId, localRender: true },
            },
          }),
          completed: (finished) => buildTileManagerCompletedEvent({ request, payload, ...finished }),
        });
        return { success: true, ...stored, dataUrl };
      } catch (error) {
        // Checked before answering, so a failure under an earlier account isn't reported as the
        // present one's.
        account.assertCurrent();
        return { success: false, error: errorTextForPage(error, 'tile_manager_failed'), status: codeOf(error) ?? null };
      }
    });
}

/** Returns which tool made the texture. If that is unknown, the image is stored anyway. */
async function provenanceOf({ readHistoryType }: LocalResultHost, historyId: string | null) {
  // No history id and a failed lookup both pass on an empty value, so a lookup error can't stop
  // the image from being stored.
  const type = historyId && (await readHistoryType(historyId).catch(() => null));
  return tileSourceProvenance(type);
}

/** The answer if no job was started. */
function refused(error: string, code: string | null = null): LocalResultAnswer {
  return { success: false, error, status: code, notAccepted: true };
}
