/** Reads what an AI result is and where it came from, from its node on a board or its history entry. */

import { isModel3dAsset } from '../board/nodes/mediaKinds.ts';
import type { ProjectId } from '../ids.ts';
import { firstText, type LooseRecord, listOf, recordOf, textOf } from '../records/looseValues.ts';

export type NodeMediaKind = 'none' | 'imageEditor' | 'drawing' | 'model3d' | 'video' | 'image';

const DOCUMENT_NODES = ['documentFileNode', 'fileLinkNode'];

/**
 * The order of the tests is the precedence. The node type comes first, so a document node is
 * 'none' even if it has an asset. A drawing outranks a model, a model outranks a video, and an
 * image is what remains if there is an asset.
 */
export function nodeMediaKind(node: { type?: unknown; data?: unknown }): NodeMediaKind {
  const data = recordOf(node.data);
  if (DOCUMENT_NODES.includes(textOf(node.type))) return 'none';
  if (node.type === 'imageDocNode') return 'imageEditor';
  if (data.drawingEdit) return 'drawing';
  if (isModel3dAsset(data)) return 'model3d';
  const mime = firstText(data.mimeType, data.mime) ?? '';
  if (data.videoUrl || data.assetType === 'video' || mime.startsWith('video/')) return 'video';
  return data.assetId ? 'image' : 'none';
}

export interface ResultProvenance {
  boardId: ProjectId;
  historyId: string;
  resultAssetId: string;
  sourceAssetId: string;
  sourceNodeId: string;
  historyType: string;
  feature: string;
}

/** Accepts a node or its data. Unknown fields are empty. */
export function readResultProvenance(given: LooseRecord): ResultProvenance {
  // A node keeps its fields in `data`. If there is no `data`, the given record is read as the data
  // itself.
  const data = recordOf(given.data ?? given);
  const [meta, policy, edit] = [data.meta, data.requestPolicy, data.img2imgEdit].map(recordOf) as [
    LooseRecord,
    LooseRecord,
    LooseRecord,
  ];
  // A more specific field comes before a general one: `assetId` counts as the result only if
  // `resultAssetId` has no text, and `meta`, the request policy and the edit are consulted after
  // the data itself.
  return {
    boardId: textOf(data.boardId),
    historyId: textOf(data.historyId),
    resultAssetId: firstText(data.resultAssetId, data.assetId) ?? '',
    sourceAssetId: textOf(data.sourceAssetId),
    sourceNodeId: textOf(data.sourceNodeId),
    historyType: firstText(data.historyType, meta.historyType, policy.historyType) ?? '',
    feature: firstText(data.feature, meta.feature, policy.feature, edit.feature) ?? '',
  };
}

/**
 * The MIME type recorded for the result comes first, then that of the connected result node, then
 * the options. The entry's own `mimeType` comes last.
 */
export function historyResultMime(entry: LooseRecord): string | null {
  const options = recordOf(entry.options);
  const node = resultNodeOf(entry);
  return firstText(
    ...[entry.resultMime, entry.result_mime, node.mimeType, node.mime],
    ...[options.mimeType, options.mime, entry.mimeType],
  );
}

/**
 * One sign of a video is enough, because entries record it in different places. The final `===
 * true` turns a missing MIME type into false.
 */
export function isVideoHistoryEntry(entry: LooseRecord): boolean {
  const node = resultNodeOf(entry);
  return (
    entry.type === 'VIDEO' ||
    (firstText(entry.resultKind, entry.result_kind) ?? '').toLowerCase() === 'video' ||
    recordOf(entry.options).assetType === 'video' ||
    node.assetType === 'video' ||
    node.mode === 'video' ||
    historyResultMime(entry)?.startsWith('video/') === true
  );
}

const MODEL_FORMATS = ['glb', 'fbx', 'obj'];

/** Returns the file extension without the dot. */
export function historyDownloadExtension(entry: LooseRecord): string {
  const options = recordOf(entry.options);
  if (entry.type === 'THREED') {
    // The first format with text decides, even if it isn't supported: 'stl' in `format` gives
    // 'glb' without looking at `options`.
    const format = firstText(entry.modelFormat, entry.format, options.modelFormat, options.format)?.toLowerCase() ?? '';
    return MODEL_FORMATS.includes(format) ? format : 'glb';
  }
  if (!isVideoHistoryEntry(entry)) return 'png';
  const mime = historyResultMime(entry) ?? '';
  // 'video/webm' gives 'webm' and 'video/quicktime' gives 'mov'. Any other video, including one
  // without a MIME type, is saved as 'mp4'.
  if (mime.includes('webm')) return 'webm';
  return mime.includes('quicktime') ? 'mov' : 'mp4';
}

/** Returns the id of the node that shows the result, or null. Prefers `resultNodeId` if that node still shows it. */
export function findResultMediaNode(
  nodes: readonly { id: string; type?: string; data: LooseRecord }[],
  { resultAssetId, resultNodeId }: { resultAssetId: string | null; resultNodeId?: string | null },
): string | null {
  // Without this check, a null id would match media nodes whose `assetId` is null.
  if (!resultAssetId) return null;
  // Filtering by asset comes first, so a `resultNodeId` whose node shows something else by now is
  // never found below.
  const shown = nodes.filter(({ type, data }) => type === 'mediaNode' && data.assetId === resultAssetId);
  return (shown.find(({ id }) => id === resultNodeId) ?? shown[0])?.id ?? null;
}

/**
 * Finds the first connected node that has the role 'result' or holds the result asset.
 */
function resultNodeOf(entry: LooseRecord): LooseRecord {
  const nodes = listOf(entry.connectedNodes).map(recordOf);
  // The check for empty text prevents a match between a node without an asset and an entry without
  // a result, where both ids are undefined.
  const isResult = ({ role, assetId }: LooseRecord) =>
    role === 'result' || (textOf(assetId) !== '' && assetId === entry.resultAssetId);
  return recordOf(nodes.find(isResult));
}
