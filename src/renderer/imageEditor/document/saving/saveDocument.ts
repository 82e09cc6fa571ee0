/** Saves a document on the server: first the new tiles and the preview, then the document that refers to them. */

import { pause } from '../../../../shared/async/pause.ts';
import { createPermits } from '../../../../shared/async/permits.ts';
import type { AssetSaveAnswer } from '../../../../shared/channels/asset.ts';
import type {
  ImageDocErrorDetails,
  ImageDocOperation,
  ImageDocPreview,
  SavedImageDoc,
} from '../../../../shared/channels/imageDoc.ts';
import type { UnattachedAsset } from '../../../../shared/channels/imageEditorDraft.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import type { ImageDocument } from '../../../../shared/imageEditor/imageDocument.ts';
import { assetIdsOf, isImageDocument } from '../../../../shared/imageEditor/imageDocumentShape.ts';
import { recordOf } from '../../../../shared/records/looseValues.ts';
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';
import type { NodePicture } from '../../../board/nodes/picture/pictureOf.ts';
import { currentExpectedUserId, invokeMain } from '../../../bridge/index.ts';
import type { DocumentTiles, SurfaceTiles } from './surfaceTiles.ts';

/** The data of a save that the board needs to show the document. */
export interface DocumentSave {
  docId: string;
  saveId: string;
  preview: ImageDocPreview;
  /** The size of the preview, which is not rotated yet. */
  width: number;
  height: number;
  /** The rotation for a new node. */
  turns: NodePicture['turns'];
}

export type UploadPicture = (picture: Blob) => Promise<AssetSaveAnswer>;

const UPLOADS_AT_ONCE = 4;
const MAX_RATE_LIMIT_RETRIES = 4;
/** The maximum number of repeated requests. The server reports at most 64 missing pictures at a time. */
const MAX_REPAIRS = 50;
const RATE_LIMIT_WAIT_MS = 15_000;

/** Rejects with the error code of the server and its `details`. */
export async function requestImageDoc(boardId: ProjectId | null, operation: ImageDocOperation) {
  const expectedUserId = currentExpectedUserId();
  if (!expectedUserId) throw codedError('not_authenticated');
  const team = boardId && namesTeamBoard(boardId) ? { boardId } : {};
  for (let retries = 0; ; retries += 1) {
    const answer = await invokeMain('image-doc:request', { ...operation, ...team, expectedUserId });
    if (answer.ok) return answer.result;
    const { code, status, details } = answer;
    // A rate-limited save fails at once instead of being retried, because the user is waiting for it.
    const isLimited = operation.operation !== 'save' && (code === 'image_doc_rate_limited' || status === 429);
    if (!isLimited || retries >= MAX_RATE_LIMIT_RETRIES) throw codedError(code, { status, details });
    await pause(RATE_LIMIT_WAIT_MS);
  }
}

/** Returns null if this account has no such document. */
export async function loadImageDoc(boardId: ProjectId | null, docId: string): Promise<SavedImageDoc | null> {
  const result = await requestImageDoc(boardId, { operation: 'get', docId });
  if (result === null) return null;
  const { doc, saveId } = recordOf(result);
  if (!isImageDocument(doc) || typeof saveId !== 'string') throw codedError('image_doc_response_invalid');
  return result as unknown as SavedImageDoc;
}

interface SaveParts {
  boardId: ProjectId | null;
  /** The save that the document is based on, or null to create the document. */
  baseSaveId: string | null;
  saveId: string;
  tiles: SurfaceTiles;
  collected: DocumentTiles;
  preview: Blob;
  upload: UploadPicture;
  onProgress?: (done: number, total: number) => void;
}

export async function saveDocument(parts: SaveParts): Promise<DocumentSave> {
  const { boardId, baseSaveId, saveId, tiles, preview } = parts;
  const { docId } = parts.collected.doc;
  let { doc } = parts.collected;
  const send = createUpload(parts);
  await send.tiles(doc);
  const shown: ImageDocPreview = { assetId: await send.picture(preview), mimeType: preview.type };
  const request = () => {
    const save = { docId, saveId, doc, preview: shown };
    return requestImageDoc(
      boardId,
      baseSaveId === null ? { operation: 'create', ...save } : { operation: 'save', baseSaveId, ...save },
    );
  };
  for (let round = 0; ; round += 1) {
    try {
      await request();
      break;
    } catch (error) {
      // The server has lost pictures of an earlier save. This window still has their pixels, so it uploads them again.
      const lost = missingAssetsOf(error);
      if (lost.length === 0 || round >= MAX_REPAIRS) throw error;
      tiles.encodeAgain(new Set(lost));
      doc = { ...(await tiles.collect()).doc, docId };
      await send.tiles(doc);
    }
  }
  // Ignore errors: the document is saved, and the next cleanup keeps images that are in use.
  await settleUnattached(saveId).catch(() => {});
  const { width, height, turns = 0 } = doc;
  const size = turns % 2 ? { width: height, height: width } : { width, height };
  return { docId, saveId, preview: shown, ...size, turns };
}

function createUpload({ saveId, tiles, upload, onProgress }: SaveParts) {
  const permits = createPermits(UPLOADS_AT_ONCE);
  let done = 0;
  // Starts at 1 for the preview.
  let total = 1;

  async function picture(file: Blob): Promise<string> {
    const { assetId, assetObjectId, createdRemoteAsset } = await permits.run(() => upload(file));
    if (!assetId) throw codedError('image_editor_save_upload_failed');
    if (createdRemoteAsset && assetObjectId) await noteUnattached(saveId, [{ assetId, assetObjectId }]);
    done += 1;
    onProgress?.(done, total);
    return assetId;
  }

  return {
    picture,
    async tiles(doc: ImageDocument): Promise<void> {
      const used = assetIdsOf(doc);
      const fresh = [...tiles.unsaved].filter(([assetId]) => used.has(assetId) && !tiles.isUploaded(assetId));
      total += fresh.length;
      onProgress?.(done, total);
      await Promise.all(
        fresh.map(async ([assetId, bytes]) => {
          const stored = await picture(new Blob([Uint8Array.from(bytes)], { type: 'image/png' }));
          if (stored !== assetId) throw codedError('image_editor_save_upload_failed');
          tiles.markUploaded(assetId);
        }),
      );
    },
  };
}

function missingAssetsOf(error: unknown): readonly string[] {
  const details = recordOf(error).details as ImageDocErrorDetails | null | undefined;
  return details && 'missingAssetIds' in details ? details.missingAssetIds : [];
}

/** Records the uploaded pictures. If the program crashes before the document is saved, they can be deleted later. */
async function noteUnattached(saveId: string, assets: readonly UnattachedAsset[]): Promise<void> {
  const expectedAccountUserId = currentExpectedUserId();
  if (expectedAccountUserId)
    await invokeMain('image-editor-draft:note-unattached', { expectedAccountUserId, saveId, assets });
}

async function settleUnattached(saveId: string): Promise<void> {
  const expectedAccountUserId = currentExpectedUserId();
  if (expectedAccountUserId)
    await invokeMain('image-editor-draft:settle-unattached', { expectedAccountUserId, saveId });
}
