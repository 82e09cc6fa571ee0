/** Writes the history entry of a finished job. */
import { type LooseRecord, recordOf, textOf } from '../../../src/shared/records/looseValues.ts';
import { memberOf } from '../../../src/shared/records/memberOf.ts';
import type { Database, StoredObject } from '../../contract.ts';
import { insertEntry } from '../history/entries.ts';
import type { DrawnFile } from './drawing/pictures.ts';
import { errorWordOf, FEATURES } from './features.ts';
import type { JobRequest } from './jobs.ts';

export interface StoredResult {
  /** Id of the asset. */
  id: string;
  /**
   * Gives the entry its type of file and its size.
   */
  file: DrawnFile;
  stored: StoredObject;
}

interface Generation extends JobRequest {
  historyId: string;
  result: StoredResult;
  /**
   * Null if there is no preview; then the entry gets no thumbnail reference.
   */
  previewAssetId: string | null;
  now: Date;
}

/**
 * Passes insertEntry two things: the entry itself and the list of assets it refers to. Source,
 * result and preview appear in both, so a change to one usually needs a change to the other.
 */
export async function writeGeneration(database: Pick<Database, 'sql'>, generation: Generation): Promise<void> {
  const { id, user_id, feature: name, body, historyId, result, previewAssetId, now } = generation;
  // The name comes from the stored request, so it may not match any feature. Nothing is written in
  // that case.
  const feature = memberOf(FEATURES, name);
  if (!feature) throw new Error(`No feature is called "${name}".`);
  // A width of 0 means that the result has no size in pixels; the options then get no "output".
  const { width, height, mime } = result.file;
  const label = feature.label(body);
  // If the request worked on a derived picture, the entry points to the original one. Without
  // either id the source is null, and both its node and its reference are left out.
  const sourceAssetId = textOf(body.originalSourceAssetId) || textOf(body.sourceAssetId) || null;
  const sourceNodeId = textOf(body.sourceNodeId) || null;
  // Each of these assets becomes a connected node and a reference. Its role is part of the
  // reference's type and id: for the entry "h1", the role "mask" would give "history_mask" and
  // "history:h1:mask".
  const others = feature.historyReferences?.(body) ?? [];
  const mode = mime.startsWith('video/') ? 'video' : 'render';
  // Stays null without a source asset, which the list of connected nodes checks before adding it.
  const source = sourceAssetId && { assetId: sourceAssetId, role: 'source', type: 'imageNode', nodeId: sourceNodeId };
  await insertEntry(
    database,
    user_id,
    {
      id: historyId,
      type: errorWordOf(feature.historyType, body),
      status: 'success',
      boardId: textOf(body.boardId) || null,
      sourceAssetId,
      sourceNodeId,
      resultAssetId: result.id,
      resultMime: mime,
      previewAssetId,
      displayLabel: label,
      engineId: textOf(body.engineId) || textOf(body.model) || textOf(body.modelId) || null,
      engineName: textOf(body.engineName) || label,
      // Video requests contain the prompt in their options. Without it, the search of the history would not find them.
      prompt: textOf(body.prompt) || textOf(recordOf(body.options).prompt) || null,
      apiGenerationId: id,
      options: {
        ...recipeOf(feature.historyOptions(body), { historyId, resultAssetId: result.id }),
        ...(width > 0 && { output: { width, height, ...outputOf(body) } }),
      },
      connectedNodes: [
        ...(source ? [source] : []),
        ...others.map(({ assetId, role }) => ({ assetId, role, type: 'referenceNode' })),
        { assetId: result.id, role: 'result', type: 'imageNode', mode },
      ],
      createdAt: now.toISOString(),
    },
    [
      ...(sourceAssetId
        ? [{ assetId: sourceAssetId, refType: 'history_source', refId: `history:${historyId}:source`, nodeId: null }]
        : []),
      ...others.map(({ assetId, role }) => ({
        assetId,
        refType: `history_${role}`,
        refId: `history:${historyId}:${role}`,
        nodeId: null,
      })),
      { assetId: result.id, refType: 'history_result', refId: `history:${historyId}:result`, nodeId: null },
      ...(previewAssetId
        ? [
            {
              assetId: previewAssetId,
              refType: 'history_thumbnail',
              refId: `history:${historyId}:thumbnail`,
              nodeId: null,
            },
          ]
        : []),
    ],
  );
}

function outputOf(body: LooseRecord): LooseRecord {
  // The requested size takes precedence. Without any size the result is an empty object, so
  // spreading it adds no "size" key.
  const size = textOf(body.requestedSize) || textOf(body.size);
  return size ? { size } : {};
}

/** Adds the result's id to the recipe that the history entry keeps. */
function recipeOf(options: LooseRecord, made: { historyId: string; resultAssetId: string }): LooseRecord {
  const edit = options.img2imgEdit;
  // The check for null is needed because typeof null is also "object". The edit is copied and not
  // changed in place, and options without an edit are returned as they are.
  return typeof edit === 'object' && edit !== null
    ? { ...options, img2imgEdit: { ...edit, resultAssetId: made.resultAssetId } }
    : options;
}
