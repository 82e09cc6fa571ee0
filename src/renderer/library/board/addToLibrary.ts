/** Saves the selected nodes of a board in the account's library. */
import { mimeToExt } from '../../../shared/assets/assetMimeUtils.ts';
import { pause } from '../../../shared/async/pause.ts';
import { createPermits } from '../../../shared/async/permits.ts';
import type { BoardNode } from '../../../shared/board/model.ts';
import { isModelAsset, isMotionOrModelNode } from '../../../shared/board/nodes/mediaKinds.ts';
import type { SaveLibraryItem } from '../../../shared/channels/library.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import type { LibraryAssetType } from '../../../shared/library/libraryRecords.ts';
import { DOCUMENT_NODE_TYPE, isSupportedLibraryItem } from '../../../shared/library/libraryTypePolicy.ts';
import { savedMaterialSize } from '../../../shared/library/materialSize.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import { shownAssetId } from '../../ai/board/shownPicture.ts';
import { getHistoryEntryById } from '../../ai/history/historyReads.ts';
import { modelPath } from '../../ai/models/modelFiles.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { keepSharedFiles } from '../../board/clipboard/clipboardDocuments.ts';
import { nodeDisplayTitle } from '../../board/nodes/nodeDisplayTitle.ts';
import { shownMaterialSize } from '../../board/nodes/picture/materialFile.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { currentExpectedUserId, type InvokeMain, invokeMain } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { thumbnailOf } from '../captureMediaThumbnail.ts';
import { openLibrary } from '../openLibrary.ts';
import { libraryAddNotice } from './libraryAddNotice.ts';

/** The file that a node shows, with everything that the library needs to know about it. */
export interface NodeLibrarySource {
  assetId: string;
  mimeType: string | null;
  /** The picture that the thumbnail is made from. */
  pictureId: string | null;
}

type Outcome = 'saved' | 'duplicate' | 'failed';

const AT_ONCE = 4;
const RETRY_DELAY_MS = 2_000;
const EXTENSION = /\.[a-z0-9]{2,5}$/i;

/**
 * Returns true for images, videos, 3D models and documents. An image that is still being generated may have no file yet,
 * but is already in the history.
 */
export function canAddToLibrary(node: BoardNode): boolean {
  const isKind = isSupportedLibraryItem({ nodeType: node.type, assetType: kindOf(node) });
  return isKind && (sourceOf(node) !== null || typeof node.data.historyId === 'string');
}

export async function addToLibrary(canvas: BoardCanvasCore, nodes: readonly BoardNode[]): Promise<void> {
  const permits = createPermits(AT_ONCE);
  const kept = nodes.filter(canAddToLibrary);
  const outcomes = await Promise.all(kept.map((node) => permits.run(() => keep(canvas, node))));
  const count = (wanted: Outcome) => outcomes.filter((outcome) => outcome === wanted).length;
  await i18n.loadNamespaces('library');
  const { type, message } = libraryAddNotice({
    total: outcomes.length,
    success: count('saved'),
    duplicate: count('duplicate'),
  });
  const leftOut = nodes.length - kept.length;
  const messages = [message, leftOut > 0 && i18n.t('library:leftOut', { count: leftOut })];
  const actions = [{ label: i18n.t('library:open'), onClick: openLibrary }];
  addToast({ type, message: messages.filter(Boolean).join(' '), actions, replaceKey: 'library-added' });
}

async function keep(canvas: BoardCanvasCore, given: BoardNode): Promise<Outcome> {
  try {
    const node = await withoutRotation(canvas, given);
    const source = await resolveNodeLibrarySource(node);
    if (!source) return 'failed';
    const kind = kindOf(node);
    // The file of a document may only be on the server or in a folder of the user.
    if (kind === 'document') await downloadWithRetry(canvas, node, source.assetId);
    // Models have a cache of their own. Its file name has the right extension, which the node doesn't always know.
    const modelFile = kind === 'model_3d' ? await modelPath(source.assetId, canvas.board.boardId) : null;
    const picture = source.pictureId && (await canvas.assets.loadAsset(source.pictureId, 512).catch(() => null));
    const thumbnail = picture ? await thumbnailOf(picture) : null;
    const request = requestFor(node, source, thumbnail, EXTENSION.exec(modelFile ?? '')?.[0]);
    let answer = await invokeMain('library:save-item', request);
    if (!answer.success && answer.reason === 'asset_unavailable') {
      await downloadWithRetry(canvas, node, source.assetId);
      answer = await invokeMain('library:save-item', request);
    }
    if (answer.success) return 'saved';
    return answer.duplicate ? 'duplicate' : 'failed';
  } catch (error) {
    console.warn('[library] an item could not be kept:', messageOf(error));
    return 'failed';
  }
}

/** The library stores no rotation, so a rotated image would be on its side there. */
async function withoutRotation(canvas: BoardCanvasCore, node: BoardNode): Promise<BoardNode> {
  const { assetId, isStill, turns } = pictureOf(node);
  if (!assetId || isStill || turns === 0) return node;
  const { mimeType, width = null, height = null } = node.data;
  const size = turns % 2 ? { width: height, height: width } : { width, height };
  const shown = {
    // Without a connection, the upload would fail, although the library can save the picture. The storage of a team can't
    // even be used in the background, and the library belongs to the account.
    assetId: await shownAssetId(canvas, node, { boardId: null, inBackground: true }),
    mimeType: mimeType === 'image/jpeg' ? mimeType : 'image/png',
    sizeBytes: null,
    rotation: 0,
    ...shownMaterialSize(node),
  };
  return { ...node, data: { ...node.data, ...size, ...shown } };
}

/** Members can read a file that somebody has just added only after the server has saved the board. */
function downloadWithRetry(...file: Parameters<typeof downloadOwnFile>): Promise<void> {
  return downloadOwnFile(...file).catch(() => pause(RETRY_DELAY_MS).then(() => downloadOwnFile(...file)));
}

/** Downloads the file to this computer. If another user has added it to the board, the account gets a copy first. */
async function downloadOwnFile(canvas: BoardCanvasCore, node: BoardNode, assetId: string): Promise<void> {
  const { assets, board } = canvas;
  const { boardId } = board;
  await assets.readFile?.(assetId);
  if (await invokeMain('asset:exists', { assetId })) return;
  if (namesTeamBoard(boardId)) {
    const expectedUserId = currentExpectedUserId() ?? '';
    const shared = { sourceAssetId: assetId, sourceBoardId: boardId };
    await invokeMain('asset:clone-shared-to-account', { expectedUserId, ...shared });
    return;
  }
  await keepSharedFiles({ boardId, scope: canvas.assetScope(), nodes: [node] });
  // Without `forceRepair`, the program would remember that the account did not have the file.
  await invokeMain('asset:repair-cache', { assetId, forceRepair: true });
  if (!(await invokeMain('asset:exists', { assetId }))) throw codedError('asset_unavailable');
}

function requestFor(
  node: BoardNode,
  { assetId, mimeType }: NodeLibrarySource,
  thumbnailBuffer: Uint8Array | null,
  modelExtension?: string,
): SaveLibraryItem {
  const { width, height, sizeBytes } = node.data;
  const size = (value: unknown) => (typeof value === 'number' && value > 0 ? Math.round(value) : null);
  const materialSize = savedMaterialSize(node.data);
  const assetType = kindOf(node);
  const type = mimeType ?? (assetType === 'video' ? 'video/mp4' : null);
  const fileExt = assetType === 'document' ? `.${node.data.kind}` : `.${mimeToExt(type)}`;
  return {
    item: {
      id: `library_${crypto.randomUUID()}`,
      name: nodeDisplayTitle(node).replace(EXTENSION, ''),
      assetId,
      mimeType,
      assetType,
      nodeType: node.type,
      fileExt: modelExtension ?? fileExt,
      fileSize: size(sizeBytes),
      width: size(width),
      height: size(height),
      ...(materialSize.sizeWidthMm && { nodeData: { ...materialSize } }),
    },
    thumbnailBuffer,
    expectedUserId: currentExpectedUserId(),
  };
}

/** Right after its generation, a node may only know the id of its history entry. The rest is read from there. */
export async function resolveNodeLibrarySource(
  node: BoardNode,
  { invoke = invokeMain }: { invoke?: InvokeMain } = {},
): Promise<NodeLibrarySource | null> {
  const own = sourceOf(node);
  const { historyId } = node.data;
  if (own || typeof historyId !== 'string' || !historyId) return own;
  const entry = await getHistoryEntryById(historyId, invoke).catch(() => null);
  const assetId = entry?.resultAssetId;
  if (!assetId) return null;
  const pictureId = isMotionOrModelNode(node) ? pictureOf(node).assetId : assetId;
  return { assetId, pictureId, mimeType: entry?.resultMime ?? null };
}

function kindOf(node: BoardNode): LibraryAssetType {
  if (node.type === DOCUMENT_NODE_TYPE) return 'document';
  if (!isMotionOrModelNode(node)) return 'image';
  return isModelAsset(node.data) ? 'model_3d' : 'video';
}

function sourceOf(node: BoardNode): NodeLibrarySource | null {
  const { assetId, previewAssetId, mimeType } = node.data;
  const text = (value: unknown) => (typeof value === 'string' && value !== '' ? value : null);
  if (node.type === DOCUMENT_NODE_TYPE) {
    const file = text(assetId);
    return file ? { assetId: file, mimeType: null, pictureId: text(previewAssetId) } : null;
  }
  const picture = pictureOf(node).assetId;
  const file = isMotionOrModelNode(node) ? text(assetId) : picture;
  return file ? { assetId: file, pictureId: picture, mimeType: text(mimeType) } : null;
}
