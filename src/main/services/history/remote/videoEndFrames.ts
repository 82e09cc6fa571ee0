/** Restores the missing end frame in the entries of start-and-end videos. The server still knows which image it was. */
import { z } from 'zod';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { isEndFrameRole } from '../../../../shared/history/historyDisplayEntry.ts';
import { readExact } from '../../../../shared/records/exactRecord.ts';
import { isRecord, type LooseRecord, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { isUuid } from '../../../../shared/records/shapes.ts';
import { type AccountRequestOptions, createAccountRequest } from '../../ai/server/accountRequest.ts';

export const VIDEO_HISTORY_END_FRAME_ASSET_ROUTE = '/api/history/video-end-frame-asset';

/**
 * Between 1 and 160 characters, the first of which must be a letter or a digit.
 */
const HISTORY_ID = /^[A-Za-z0-9][A-Za-z0-9._-]{0,159}$/;
/**
 * Additional fields make the answer invalid. A null asset is a valid answer and means that there
 * is no frame to restore.
 */
const answerShape = z.strictObject({
  success: z.literal(true),
  assetId: z
    .string()
    .regex(/^[A-Za-z0-9][A-Za-z0-9._-]{0,511}$/)
    .nullable(),
});

/**
 * Null means that no end frame was found. A failed request must reject instead, so that the two
 * cases stay distinguishable.
 */
export type FindEndAssetId = (userId: string, historyId: string) => Promise<string | null>;

export function createVideoHistoryEndFrameAssetServerClient(options?: AccountRequestOptions): FindEndAssetId {
  const request = createAccountRequest(options);
  return async (userId, historyId) => {
    // Checked before the request, so a malformed id never reaches the server.
    if (!isUuid(userId) || !HISTORY_ID.test(historyId)) throw codedError('video_end_frame_client_input_invalid');
    const answer = await request(userId, VIDEO_HISTORY_END_FRAME_ASSET_ROUTE, { historyId });
    return readExact(answerShape, answer, () => codedError('video_end_frame_response_invalid')).assetId;
  };
}

export interface EndFrameRecoveryOptions {
  userId: string;
  findEndAssetId?: FindEndAssetId;
  /** Accept entries without a mode, because those for display may have none. */
  allowUnknownSourceMode?: boolean;
  /**
   * If false, the asset is entered in the entry and its options, but the connected nodes stay as
   * they are.
   */
  includeConnectedNode?: boolean;
}

/**
 * Shared by all calls that don't bring their own lookup.
 */
const findActiveEndAssetId = createVideoHistoryEndFrameAssetServerClient();

/** Throws if the server can't be asked: without its end frame, the video would be shown as a different kind. */
export async function recoverVideoHistoryEndFrame<Entry extends object>(
  entry: Entry,
  {
    userId,
    findEndAssetId = findActiveEndAssetId,
    allowUnknownSourceMode = false,
    includeConnectedNode = true,
  }: EndFrameRecoveryOptions,
): Promise<{ entry: Entry; recovered: boolean }> {
  const record = recordOf(entry);
  const historyId = textOf(record.id);
  // Entries without an id or without a gap are returned as the same object, and no request is
  // sent.
  if (!historyId || !lacksEndFrame(record, allowUnknownSourceMode)) return { entry, recovered: false };
  const assetId = await findEndAssetId(userId, historyId);
  if (!assetId) return { entry, recovered: false };

  const options = recordOf(record.options);
  // Builds new objects, so the caller's entry is not changed. The places filled here are among
  // those that `hasEndFrame` checks, so a second run finds the frame and asks nothing.
  const completed = {
    ...entry,
    endAssetId: assetId,
    options: {
      ...options,
      sourceMode: 'start-end',
      endAssetId: assetId,
      sourceContract: { ...recordOf(options.sourceContract), endAssetId: assetId },
    },
  };
  const nodes = nodesOf(record);
  // An existing end node is kept as it is, even if it names no asset, because the entry must not
  // get two end nodes.
  if (!includeConnectedNode || nodes.some(({ role }) => isEndFrameRole(role)))
    return { entry: completed, recovered: true };
  const endNode = { assetId, role: 'end', type: 'referenceNode' };
  // Written to `connectedNodes` even if the nodes came from `connected_nodes`. `nodesOf` looks
  // there first, so the extended list is the one that counts.
  return { entry: { ...completed, connectedNodes: [...nodes, endNode] }, recovered: true };
}

/**
 * The mode must be "start-end", or be missing while the caller accepts that. A known different
 * mode, such as "start-only", is never completed, since such a video has no end frame.
 */
function lacksEndFrame(entry: LooseRecord, allowUnknownSourceMode: boolean): boolean {
  if (!['VIDEO', 'VIDEO_GENERATION'].includes(textOf(entry.type).toUpperCase())) return false;
  const mode = sourceModeOf(entry);
  return (mode === 'start-end' || (!mode && allowUnknownSourceMode)) && !hasEndFrame(entry);
}

/**
 * The frame may be named in the entry, its options, the recipe of any node or a node with the end
 * role. One place is enough, and empty values don't count.
 */
function hasEndFrame(entry: LooseRecord): boolean {
  const options = recordOf(entry.options);
  const ofNodes = nodesOf(entry).flatMap((node) => {
    const recipe = recordOf(node.videoRecipe);
    const ownAsset = isEndFrameRole(node.role) ? [node.assetId, node.asset_id] : [];
    return [recipe.endAssetId, recordOf(recipe.options).endAssetId, ...ownAsset];
  });
  const places = [
    entry.endAssetId,
    entry.end_asset_id,
    options.endAssetId,
    recordOf(options.sourceContract).endAssetId,
  ];
  return [...places, ...ofNodes].some(textOf);
}

/** Converts spellings such as "START_END" and "start end" to "start-end". */
function sourceModeOf(entry: LooseRecord): string {
  const options = recordOf(entry.options);
  // Only the first node that has a recipe is considered.
  const recipe = recordOf(nodesOf(entry).find(({ videoRecipe }) => isRecord(videoRecipe))?.videoRecipe);
  const recipeOptions = recordOf(recipe.options);
  // The order is the precedence: the entry's own mode comes before that of the recipe, and the
  // first value that is not empty wins.
  const mode = [
    options.sourceMode,
    recipeOptions.sourceMode,
    recordOf(options.directorBoard).mode,
    recordOf(recipeOptions.directorBoard).mode,
    recipe.mode,
  ].find(Boolean);
  return textOf(mode)
    .toLowerCase()
    .replace(/[_\s]+/g, '-');
}

function nodesOf(entry: LooseRecord): LooseRecord[] {
  // The first of the two fields that is an array is used, even if it is empty; they are never
  // merged. Elements that are not records are dropped, so callers can read fields without
  // checking.
  return [entry.connectedNodes, entry.connected_nodes].find(Array.isArray)?.filter(isRecord) ?? [];
}
