/** Working copies of open image documents on this computer. They survive a crash. */
import type { ProjectId } from '../ids.ts';
import type { ImageEditorDraft, ImageEditorDraftSummary } from '../imageEditor/draft.ts';
import type { Call, Refusal } from './form.ts';

/**
 * Mixed into every request below, so a caller names the account even where nothing else is asked,
 * as in `take-unattached`.
 */
interface OfAccount {
  expectedAccountUserId: string;
}

/**
 * The name identifies a file only together with a `docId`: `read-file` asks for both and returns
 * the bytes alone.
 */
export interface DraftFile {
  name: string;
  bytes: Uint8Array;
}

/**
 * Noted under a `saveId`, which is all that `settle-unattached` names again. The list from
 * `take-unattached` no longer shows the `saveId`.
 */
export interface UnattachedAsset {
  assetId: string;
  assetObjectId: string;
}

/**
 * The fields in `Partial` may be missing even if the draft itself requires them. `savedAt` isn't
 * sent; it comes back in the answer.
 */
export type DraftWrite = OfAccount &
  Pick<ImageEditorDraft, 'docId' | 'draftSeq' | 'doc' | 'fileName'> &
  Partial<Pick<ImageEditorDraft, 'boardId' | 'nodeId' | 'base' | 'surfaces' | 'originals' | 'preview'>> & {
    /** Only new files. ".png" files may be replaced; the content of a ".bin" file never changes. */
    files?: readonly DraftFile[];
  };

/**
 * Adds `ok: true` to the result, so a caller has to rule out a refusal before reading fields such
 * as `bytes`.
 */
type Answer<Result extends object> = ({ ok: true } & Result) | Refusal;

export interface ImageEditorDraftCalls {
  'image-editor-draft:write': Call<DraftWrite, Answer<{ draftSeq: number; savedAt: string }>>;
  'image-editor-draft:list': Call<
    OfAccount & { boardId?: ProjectId },
    Answer<{ drafts: readonly ImageEditorDraftSummary[]; totalBytes: number }>
  >;
  'image-editor-draft:read': Call<OfAccount & { docId: string }, Answer<{ draft: ImageEditorDraft }>>;
  'image-editor-draft:read-file': Call<OfAccount & { docId: string; name: string }, Answer<{ bytes: Uint8Array }>>;
  /** Also rejects pending writes up to `upToSeq`. */
  'image-editor-draft:discard': Call<OfAccount & { docId: string; upToSeq?: number }, Answer<object>>;
  'image-editor-draft:note-unattached': Call<
    OfAccount & { saveId: string; assets: readonly UnattachedAsset[] },
    Answer<object>
  >;
  'image-editor-draft:settle-unattached': Call<OfAccount & { saveId: string }, Answer<object>>;
  'image-editor-draft:take-unattached': Call<OfAccount, Answer<{ assets: readonly UnattachedAsset[] }>>;
  'image-editor-draft:sweep-team': Call<OfAccount, Answer<{ swept: boolean; removed: readonly string[] }>>;
}
