/** Files of this computer, straight into the library. */
import { createPermits } from '../../../shared/async/permits.ts';
import { documentKindOf } from '../../../shared/board/assets/boardDocuments.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { DOCUMENT_NODE_TYPE, LIBRARY_KINDS, normalizeExt } from '../../../shared/library/libraryTypePolicy.ts';
import { currentExpectedUserId, invokeMain, pathForFile } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { addToast, dismissToast } from '../../ui/index.ts';
import { libraryAddNotice } from '../board/libraryAddNotice.ts';
import { thumbnailOf } from '../captureMediaThumbnail.ts';

const { image: PICTURES, document: DOCUMENTS } = LIBRARY_KINDS;
export const ADDED_FILES = [...PICTURES.extensions, ...DOCUMENTS.extensions].join();

const AT_ONCE = 3;
const ADDING = 'library-adding';

type Outcome = 'saved' | 'duplicate' | 'failed';

export async function addFiles(files: readonly File[], folderId: string | null): Promise<void> {
  if (!files.length) return;
  const permits = createPermits(AT_ONCE);
  const outcomes: Outcome[] = [];
  const tellProgress = () =>
    addToast({
      replaceKey: ADDING,
      duration: 0,
      message: i18n.t('library:adding', { done: outcomes.length, count: files.length }),
    });
  tellProgress();
  await Promise.all(
    files.map((file) =>
      permits.run(async () => {
        outcomes.push(await add(file, folderId));
        tellProgress();
      }),
    ),
  );
  dismissToast(ADDING);
  const count = (wanted: Outcome) => outcomes.filter((outcome) => outcome === wanted).length;
  addToast(libraryAddNotice({ total: files.length, success: count('saved'), duplicate: count('duplicate') }));
}

async function add(file: File, folderId: string | null): Promise<Outcome> {
  const fileExt = normalizeExt(file.name);
  const srcAssetPath = pathForFile(file);
  const isDocument = DOCUMENTS.extensions.includes(fileExt);
  if (!srcAssetPath || !(isDocument || PICTURES.extensions.includes(fileExt))) return 'failed';
  const address = URL.createObjectURL(file);
  try {
    const assetId = await contentId(file);
    const thumbnailBuffer = await (isDocument ? firstPageOf(file, assetId) : thumbnailOf(address));
    if (!isDocument && !thumbnailBuffer) return 'failed';
    const size = isDocument ? {} : await sizeOf(address);
    const answer = await invokeMain('library:save-item', {
      item: {
        id: `library_${crypto.randomUUID()}`,
        name: file.name.slice(0, -fileExt.length),
        folderId,
        assetId,
        ...size,
        ...(isDocument
          ? { assetType: 'document', nodeType: DOCUMENT_NODE_TYPE }
          : { assetType: 'image', nodeType: 'referenceNode' }),
        fileExt,
        mimeType: file.type || null,
        fileSize: file.size,
      },
      srcAssetPath,
      thumbnailBuffer,
      expectedUserId: currentExpectedUserId(),
    });
    if (answer.success) return 'saved';
    return answer.duplicate ? 'duplicate' : 'failed';
  } catch (error) {
    console.warn('[library] a file could not be added:', messageOf(error));
    return 'failed';
  } finally {
    URL.revokeObjectURL(address);
  }
}

/** Null for kinds whose pages only other programs can draw. */
async function firstPageOf(file: File, assetId: string): Promise<Uint8Array | null> {
  const kind = documentKindOf(file.name);
  if (kind !== 'pdf') return null;
  const documents = await import('../../board/files/documentPages.ts');
  try {
    const pages = await documents.openPages(file, { kind, assetId });
    const { picture } = await documents.firstPageOf(pages).finally(() => pages.loadingTask.destroy());
    const address = URL.createObjectURL(picture);
    return await thumbnailOf(address).finally(() => URL.revokeObjectURL(address));
  } catch (error) {
    console.warn('[library] a document has no picture of its first page:', messageOf(error));
    return null;
  }
}

async function sizeOf(address: string): Promise<{ width: number; height: number }> {
  const image = new Image();
  image.src = address;
  await image.decode();
  return { width: image.naturalWidth, height: image.naturalHeight };
}

/** As boards name their pictures, so that one picture is kept once. */
async function contentId(file: File): Promise<string> {
  return new Uint8Array(await crypto.subtle.digest('SHA-256', await file.arrayBuffer())).toHex();
}
