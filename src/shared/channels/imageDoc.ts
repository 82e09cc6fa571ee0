/** The layered documents of an account, or of a team board, on the server. */
import type { ImageDocument } from '../imageEditor/imageDocument.ts';
import type { Call } from './form.ts';

export interface ImageDocPreview {
  assetId: string;
  mimeType: string;
}

/** A document as the server has it. */
export interface SavedImageDoc {
  docId: string;
  saveId: string;
  revision: number;
  doc: ImageDocument;
  preview: ImageDocPreview;
}

interface NewSave {
  docId: string;
  /** Names this save. Repeating a save with the same id changes nothing. */
  saveId: string;
  doc: ImageDocument;
  preview: ImageDocPreview;
}

export type ImageDocOperation =
  | { operation: 'get'; docId: string }
  | { operation: 'access' }
  | ({ operation: 'create' } & NewSave)
  /** Fails with "image_doc_save_conflict" if the document has another save than `baseSaveId` by now. */
  | ({ operation: 'save'; baseSaveId: string } & NewSave)
  | { operation: 'copy'; sourceDocId: string; docId: string; saveId: string };

export type ImageDocRequest = ImageDocOperation & {
  expectedUserId: string;
  /** Of a team board. Left out for the documents of the account. */
  boardId?: string;
};

export type ImageDocErrorDetails =
  /** With "image_doc_save_conflict": the save that the document has now. */
  | { revision: number; saveId: string }
  /** With "image_doc_asset_unavailable": pictures that must be uploaded again. */
  | { missingAssetIds: readonly string[] };

export interface ImageDocRefusal {
  ok: false;
  code: string;
  /** The HTTP status, if the server has answered. */
  status: number | null;
  details: ImageDocErrorDetails | null;
}

export interface ImageDocCalls {
  /** "get" answers a `SavedImageDoc` or null, "access" a record with `access`, all others the new save. */
  'image-doc:request': Call<ImageDocRequest, { ok: true; result: Record<string, unknown> | null } | ImageDocRefusal>;
}
