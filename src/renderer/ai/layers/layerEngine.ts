/** The interface to the layer engine of the main process, for the pictures of one board. */

import type { LayerAnalysis, LayerAnalyzeRequest, LayerCompositeRequest } from '../../../shared/channels/layers.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import { currentExpectedUserId, type InvokeMain, invokeMain } from '../../bridge/index.ts';

/**
 * The fields that `owner` fills in. They are omitted from the parameters of `analyze` and
 * `compose`, so callers can't choose them.
 */
type Owner = 'expectedUserId' | 'team' | 'sharedBoardId';

interface CreatedTeamAsset {
  assetId: string;
  assetObjectId: string;
}

const FEATURE = 'layer';

export type LayerEngine = ReturnType<typeof createLayerEngine>;

/**
 * Create a new engine for each change of a board. On a team board, call `release` after the board and its pictures were
 * saved.
 */
export function createLayerEngine(boardId: ProjectId, invoke: InvokeMain = invokeMain) {
  // The assets that `release` reports. The list is not emptied afterwards, so a second `release`
  // would send the same ones again.
  const created: CreatedTeamAsset[] = [];
  // One id for the life of the engine, so that `release` names the same draft as the team requests
  // before it.
  const draftId = crypto.randomUUID();
  const team = namesTeamBoard(boardId) ? { boardId, feature: FEATURE, draftId } : null;

  // Read again for each request, so a user who signs out in between gets `not_authenticated`
  // before anything is sent. Either `team` or `sharedBoardId` is set, and the other is null.
  function owner(): Pick<LayerAnalyzeRequest, Owner> {
    const expectedUserId = currentExpectedUserId();
    if (!expectedUserId) throw codedError('not_authenticated');
    return { expectedUserId, team, sharedBoardId: team ? null : boardId };
  }

  // Answers without an object id are not tracked, and a repeated object id is kept once, even if
  // its `assetId` differs.
  function track(assetId: string, assetObjectId: string | undefined): void {
    if (!assetObjectId || created.some((known) => known.assetObjectId === assetObjectId)) return;
    created.push({ assetId, assetObjectId });
  }

  return {
    async analyze(request: Omit<LayerAnalyzeRequest, Owner>): Promise<LayerAnalysis & { maskAssetId: string }> {
      const answer = await invoke('layer:analyze', { ...request, ...owner() });
      if (!answer.ok) throw codedError(answer.code);
      track(answer.maskAssetId, answer.maskAssetObjectId);
      return answer;
    },
    async compose(request: Omit<LayerCompositeRequest, Owner>) {
      // The owner is spread last, so its fields win over fields of the same name in the request.
      const answer = await invoke('layer:composite', { ...request, ...owner() });
      if (!answer.ok) throw codedError(answer.code);
      track(answer.assetId, answer.assetObjectId);
      return answer;
    },
    // Without tracked assets nothing is sent. A rejected request is only logged, so it doesn't
    // fail the caller.
    async release(): Promise<void> {
      if (created.length === 0) return;
      const draft = { draftId, feature: FEATURE, ownerScope: 'organization', boardId, candidates: created };
      await invoke('asset:release-draft-normalized-references', {
        ...draft,
        expectedUserId: currentExpectedUserId(),
      }).catch((error) => console.warn('[layers] a draft ends by itself later:', messageOf(error)));
    },
  };
}
