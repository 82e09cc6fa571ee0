/** Collects the asset references in a history entry, a page or the local library. Unreadable values are skipped. */

import { listFrom, referencePath, visitFields } from '../../../shared/assets/assetFields.ts';
import {
  HISTORY_OPTION_ASSET_KEYS,
  type HistoryRefType,
  LOCAL_LIBRARY_ITEM_REF_TYPE,
  PAGE_IMAGE_REF_TYPE,
} from '../../../shared/assets/assetReferenceTypes.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { firstPresent, isRecord, recordOf, textOf } from '../../../shared/records/looseValues.ts';

/**
 * The list built below treats assetId, refType and refId together as the identity of a reference.
 * The optional fields describe the owner and do not make a reference different.
 */
export interface AssetReference {
  assetId: string;
  refType: string;
  refId: string;
  historyId?: string | null;
  boardId?: ProjectId | null;
  pageId?: string;
  nodeId?: string | null;
}

export const DEFAULT_DRAFT_REFERENCE_FEATURE = 'gemini-image';

/** The list is sent to the server with every history write, so its order must not change. */
export function collectHistoryAssetReferences(entry: unknown): AssetReference[] {
  const history = recordOf(entry);
  const options = recordOf(history.options);
  const historyId = textOf(firstPresent(history.id, history.historyId));
  // The id is part of each refId of the entry, so without it no place could be named.
  if (!historyId) return [];
  const boardId = textOf(firstPresent(history.boardId, history.board_id)) || null;
  const references = createReferenceList();
  // The calls below need no check for a missing asset, because the list drops a reference with an
  // empty assetId.
  const add = (refType: HistoryRefType, place: string, asset: unknown, node: { nodeId?: string } = {}) =>
    references.add({
      assetId: textOf(asset),
      refType,
      refId: `history:${historyId}:${place}`,
      historyId,
      boardId,
      ...node,
    });

  add('history_source', 'source', firstPresent(history.sourceAssetId, history.source_asset_id));
  add('history_result', 'result', firstPresent(history.resultAssetId, history.result_asset_id, history.assetId));
  // An endAssetId in the options can be listed twice, here as history:h1:end and in the walk below
  // as history:h1:option:endAssetId, because the refIds differ.
  add('history_end', 'end', firstPresent(history.endAssetId, history.end_asset_id, options.endAssetId));
  for (const [index, node] of listFrom(firstPresent(history.connectedNodes, history.connected_nodes)).entries()) {
    if (!isRecord(node)) continue;
    // The index counts skipped entries too: in [null, { data: { assetId: 'two' } }] the node
    // without an id is called connected-1.
    const nodeId = textOf(firstPresent(node.nodeId, node.id)) || `connected-${index}`;
    const asset = firstPresent(node.assetId, recordOf(node.data).assetId);
    add('history_connected_node', `connected:${nodeId}`, asset, { nodeId });
  }
  add('history_thumbnail', 'thumbnail', firstPresent(history.thumbnailAssetId, options.thumbnailAssetId));
  // The path makes the place unique inside the options: a maskAssetId under 'mask /a' in the first
  // of the passes gives option:passes.0.mask__a.maskAssetId.
  visitFields(history.options, (key, value, path) => {
    if (HISTORY_OPTION_ASSET_KEYS.has(key)) add('history_option_asset', `option:${referencePath(path)}`, value);
  });
  return references.all;
}

export function collectPageImageAssetReferences(request: {
  pageId: unknown;
  boardId?: unknown;
  /** An array, or an array as JSON text. */
  assetIds: unknown;
}): AssetReference[] {
  const pageId = textOf(request.pageId);
  if (!pageId) return [];
  const boardId = textOf(request.boardId) || null;
  const references = createReferenceList();
  // A repeated id builds the same refId and is kept once. A blank id still gives a refId that is
  // not empty, but is dropped for its empty assetId.
  for (const assetId of listFrom(request.assetIds).map(textOf)) {
    references.add({
      assetId,
      boardId,
      pageId,
      refType: PAGE_IMAGE_REF_TYPE,
      refId: `page:${pageId}:image:${assetId}`,
    });
  }
  return references.all;
}

export function collectLocalLibraryAssetReferences(items: unknown): AssetReference[] {
  const references = createReferenceList();
  for (const item of Array.isArray(items) ? items.map(recordOf) : []) {
    const assetId = textOf(firstPresent(item.assetId, item.asset_id));
    // An item without an id has no refId, and the empty text makes the list drop it.
    references.add({ assetId, refType: LOCAL_LIBRARY_ITEM_REF_TYPE, refId: buildLocalLibraryRefId(item.id) ?? '' });
  }
  return references.all;
}

export function buildLocalLibraryRefId(itemId: unknown): string | null {
  const id = textOf(itemId);
  return id ? `library:item:${id}` : null;
}

export function buildDraftNormalizedReferenceRefId(draft: { draftId: unknown; feature?: unknown }): string | null {
  const draftId = textOf(draft.draftId);
  return draftId ? `draft-normalized:${draftFeature(draft.feature)}:${draftId}` : null;
}

/**
 * A draft gets the same refId whether the default feature is given or left out, because a blank
 * feature is replaced before the text is built.
 */
export function draftFeature(feature: unknown): string {
  return referencePath(textOf(feature) || DEFAULT_DRAFT_REFERENCE_FEATURE);
}

/** Collects references without duplicates. An asset may occur in several places of one owner, but only once in each. */
function createReferenceList() {
  const all: AssetReference[] = [];
  const seen = new Set<string>();
  return {
    all,
    add(reference: AssetReference): void {
      const { assetId, refType, refId } = reference;
      // JSON keeps the three parts apart. RefIds contain colons themselves, so a plain join could
      // make different references look equal.
      const key = JSON.stringify([assetId, refType, refId]);
      if (!assetId || !refId || seen.has(key)) return;
      seen.add(key);
      all.push(reference);
    },
  };
}
