/**
 * Saves the analysis of a picture with its board, so that it only has to be paid for once, and records it in the
 * history.
 */

import { cloneBoardRecord } from '../../../../shared/board/content/plainValues.ts';
import type { BoardNode } from '../../../../shared/board/model.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { HistoryEntryDraft } from '../../../../shared/history/historyEntry.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { layersOf } from '../../../../shared/layers/layerStack.ts';
import { firstPresent, type LooseRecord, listOf, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import { pictureOf } from '../../../board/nodes/picture/pictureOf.ts';
import type { OpenBoard } from '../../../board/store/openBoard.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { teamScopeOf } from '../../run/teamScope.ts';
import { type AnalysisSnapshot, readAnalysis } from './analysisItems.ts';
import { ANALYSIS_MODEL } from './analysisPromptData.ts';
import type { SceneAnalysis } from './sceneAnalysis.ts';

/**
 * Analyses are stored in the node's data under this name. With another one, those on existing
 * boards would no longer be found.
 */
const FIELD = 'img2imgAnalysis';

/** Layers can change materials, but not the positions of surfaces. So the analysis belongs to the original photo. */
function photoOf(node: BoardNode): { photoId: string; turns: number } {
  // The base of the layer stack comes before the node's own asset, so that the id stays the same
  // when an edit adds a layer.
  const { assetId, turns } = pictureOf(node);
  return { photoId: layersOf(node)?.base.sourceAssetId ?? assetId ?? '', turns };
}

/** Returns null if the picture has not been analyzed or if it was rotated since. */
export function knownAnalysis({ store }: OpenBoard, node: BoardNode): AnalysisSnapshot | null {
  const { photoId, turns } = photoOf(node);
  const own = recordOf(node.data[FIELD]);
  // Both the photo and the rotation must match, because the positions only fit the picture as it
  // was turned when analyzed. A record saved at 0 turns is skipped once the node has 1. A record
  // without `turns` counts as not rotated.
  if (own.assetId === photoId && (own.turns ?? 0) === turns) return readAnalysis(own);
  // The board's shared record only holds analyses of pictures that are not rotated (see
  // `saveAnalysis`), so it is no use to a rotated node.
  return turns ? null : readAnalysis(recordOf(store.getState().content.objectAnalysis)[photoId]);
}

/** Saves the analysis for all nodes that show the same picture. */
export function saveAnalysis(board: OpenBoard, node: BoardNode, analysis: AnalysisSnapshot): void {
  const { photoId, turns } = photoOf(node);
  const { sceneType, originalCount, items } = analysis;
  // Picks the fields one by one, because a `SceneAnalysis` also fits the parameter and its raw
  // answers would otherwise be stored with the board. `turns` is what `knownAnalysis` compares
  // later.
  const saved = cloneBoardRecord({ assetId: photoId, turns, sceneType, originalCount, items });
  const { objectAnalysis } = board.store.getState().content;
  // One edit writes both places, so they can't get out of step. For a rotated picture only the
  // node is changed: the shared record is keyed by the photo alone, and other nodes may show the
  // same photo without the rotation.
  board.edit(
    [
      { type: 'nodes.patch', patches: [{ id: node.id, set: { data: { [FIELD]: saved } } }] },
      ...(turns
        ? []
        : [{ type: 'shared.set', field: 'objectAnalysis', value: { ...objectAnalysis, [photoId]: saved } } as const]),
    ],
    'none',
  );
}

interface Recorded {
  boardId: ProjectId;
  sourceAssetId: string | null;
  sourceNodeId: string | null;
}

/** Never rejects, because the analysis itself was successful. */
export async function recordAnalysis(source: Recorded, outcome: SceneAnalysis | { error: string }): Promise<void> {
  // A successful outcome has no `error` field, so its presence tells the two apart.
  const isFailed = 'error' in outcome;
  // Work on a team board is not part of the account's own history.
  if (teamScopeOf(source.boardId)) return;
  // An analysis creates no node, so the entry gets an id of its own from the time and a random
  // suffix. The analyzed node is recorded in `sourceNodeId`.
  const entry: HistoryEntryDraft = {
    nodeId: `analyze_${Date.now()}_${Math.random().toString(36).slice(2, 7)}`,
    type: 'ANALYZE',
    status: isFailed ? 'failed' : 'success',
    engineId: ANALYSIS_MODEL,
    engineName: 'Analyze',
    sourceAssetId: source.sourceAssetId,
    sourceNodeId: source.sourceNodeId,
    error: isFailed ? outcome.error : null,
    hasLocalHistory: false,
    createdAt: new Date().toISOString(),
    ...(!isFailed && { options: analysisMetadata(outcome) }),
  };
  await invokeMain('history:save', { entry }).catch((error) =>
    console.warn('[Analyze] the history could not be written:', messageOf(error)),
  );
}

/** Lists the model calls of the analysis. */
function analysisMetadata({ answers, sceneType, items }: SceneAnalysis): LooseRecord {
  // One answer can stand for several model calls. If its metadata lists them, each becomes an
  // entry; otherwise the metadata itself counts as a single call. An answer with a list of two and
  // one without a list give three entries.
  const asked = answers.flatMap((answer) => {
    const metadata = recordOf(answer.metadata);
    return Array.isArray(metadata.providerRequests) ? listOf(metadata.providerRequests) : [metadata];
  });
  const analyzeProviderRequests = asked.map((request, index) => {
    const { stage, ...facts } = recordOf(request);
    // A call without a stage is named by its place: the first is `analyze`, the second
    // `analyze_2`.
    return { stage: textOf(stage) || (index ? `analyze_${index + 1}` : 'analyze'), ...providerRequestOf(facts) };
  });
  // The first call represents the whole analysis in the `primary` fields below. They are null if
  // there was none.
  const [primary] = analyzeProviderRequests;
  return {
    classifyStage: null,
    analyzeProviderRequests,
    providerRequests: analyzeProviderRequests,
    primaryAnalyzeProviderRequest: primary ?? null,
    primaryProviderRequest: primary ?? null,
    primaryModel: primary?.model ?? null,
    primaryEndpoint: primary?.endpoint ?? null,
    responseSize: JSON.stringify(answers).length,
    analysisSummary: { sceneType, count: items.length, labels: items.map(({ label }) => label) },
  };
}

/**
 * Copies a fixed set of fields, so that other metadata stays out of the history. The model
 * reported as actually used comes before the requested one, and the constant is the last resort.
 */
function providerRequestOf(facts: LooseRecord) {
  // Null instead of undefined, so that a missing value keeps its key when the entry is written as
  // JSON.
  const named = (key: string) => memberOf(facts, key) ?? null;
  return {
    provider: 'gemini',
    model: firstPresent(facts.actualModel, facts.model, ANALYSIS_MODEL),
    endpoint: firstPresent(facts.actualEndpoint, facts.model, ANALYSIS_MODEL),
    requestId: named('requestId'),
    finishReason: named('finishReason'),
    usageMetadata: named('usageMetadata'),
    responseSize: named('responseSize'),
    responseIdPresent: facts.responseIdPresent === true,
    headerRequestIdPresent: facts.headerRequestIdPresent === true,
  };
}
