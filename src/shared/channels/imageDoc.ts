/** Layered image documents of an account or a team board on the server. */
import type { ProjectId } from '../ids.ts';
import type { ImageDocument } from '../imageEditor/imageDocument.ts';
import type { Call } from './form.ts';

export interface ImageDocPreview {
  assetId: string;
  mimeType: string;
}

/** A document as it is stored on the server. */
export interface SavedImageDoc {
  docId: string;
  saveId: string;
  revision: number;
  doc: ImageDocument;
  preview: ImageDocPreview;
}

interface NewSave {
  docId: string;
  /** Identifies this save. Repeating it with the same id has no further effect. */
  saveId: string;
  doc: ImageDocument;
  preview: ImageDocPreview;
}

export type ImageDocOperation =
  | { operation: 'get'; docId: string }
  | { operation: 'access' }
  | ({ operation: 'create' } & NewSave)
  /** Fails with "image_doc_save_conflict" if the document was saved again after `baseSaveId`. */
  | ({ operation: 'save'; baseSaveId: string } & NewSave)
  | { operation: 'copy'; sourceDocId: string; docId: string; saveId: string };

export type ImageDocRequest = ImageDocOperation & {
  expectedUserId: string;
  /** The team board. Omit it for documents of the account. */
  boardId?: ProjectId;
};

export type ImageDocErrorDetails =
  /** With "image_doc_save_conflict": the current save of the document. */
  | { revision: number; saveId: string }
  /** With "image_doc_asset_unavailable": images that have to be uploaded again. */
  | { missingAssetIds: readonly string[] };

export interface ImageDocRefusal {
  ok: false;
  code: string;
  /** The HTTP status, or null if there was no response. */
  status: number | null;
  details: ImageDocErrorDetails | null;
}

export interface ImageDocCalls {
  /** "get" returns a `SavedImageDoc` or null, "access" an object with `access`, and all others the new save. */
  'image-doc:request': Call<ImageDocRequest, { ok: true; result: Record<string, unknown> | null } | ImageDocRefusal>;
}
