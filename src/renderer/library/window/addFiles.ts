/** Adds files of this computer to the library. */
import { createPermits } from '../../../shared/async/permits.ts';
import { documentKindOf } from '../../../shared/board/assets/boardDocuments.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { LibraryAssetType } from '../../../shared/library/libraryRecords.ts';
import { DOCUMENT_NODE_TYPE, LIBRARY_KINDS, normalizeExt } from '../../../shared/library/libraryTypePolicy.ts';
import { MAX_LOCAL_LIBRARY_FILE_BYTES } from '../../../shared/limits.ts';
import { currentExpectedUserId, pathForFile } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { withStableAppearance } from '../../project/pictures/prepareImage.ts';
import { addToast, dismissToast } from '../../ui/index.ts';
import { libraryAddNotice } from '../board/libraryAddNotice.ts';
import { thumbnailOf } from '../captureMediaThumbnail.ts';
import { moveLooseItems, saveItem } from './itemCommands.ts';
import { deferClose } from './pendingChanges.ts';

export const ADDED_FILES = Object.values(LIBRARY_KINDS)
  .flatMap(({ extensions }) => extensions)
  .join();

const AT_ONCE = 3;
const ADDING = 'library-adding';
const MOST_NAMES = 3;
const NODE_TYPES = { image: 'referenceNode', document: DOCUMENT_NODE_TYPE, video: 'mediaNode', model_3d: 'mediaNode' };

/** The reasons why a file can't be added. Each has its own error message. */
const REFUSALS = ['unsupported', 'tooLarge', 'unreadable', 'diskFull', 'failed'] as const;
type Outcome = 'saved' | 'duplicate' | (typeof REFUSALS)[number];

export async function addFiles(files: readonly File[], folderId: string | null): Promise<void> {
  if (!files.length) return;
  await addAll(files, folderId).finally(deferClose());
}

async function addAll(files: readonly File[], folderId: string | null): Promise<void> {
  const permits = createPermits(AT_ONCE);
  const outcomes: { name: string; outcome: Outcome }[] = [];
  const existing = new Set<string>();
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
        outcomes.push({ name: file.name, outcome: await add(file, folderId, existing) });
        tellProgress();
      }),
    ),
  );
  // Otherwise, these files would be missing in the folder to which the user has added them.
  if (folderId && existing.size > 0) await moveLooseItems(existing, folderId);
  dismissToast(ADDING);
  const namesOf = (wanted: Outcome) => outcomes.filter(({ outcome }) => outcome === wanted).map(({ name }) => name);
  const [success, duplicate] = [namesOf('saved').length, namesOf('duplicate').length];
  if (success + duplicate > 0) addToast(libraryAddNotice({ total: success + duplicate, success, duplicate }));
  for (const refusal of REFUSALS) showRefusedFiles(refusal, namesOf(refusal));
}

function showRefusedFiles(refusal: (typeof REFUSALS)[number], names: readonly string[]): void {
  if (!names.length) return;
  const more = names.length > MOST_NAMES ? ` +${names.length - MOST_NAMES}` : '';
  const message = i18n.t(`library:notAdded.${refusal}`, { names: names.slice(0, MOST_NAMES).join(', ') + more });
  addToast({ type: 'warning', message });
}

/** If the library already contains the file, its asset id is added to `existing`. */
async function add(file: File, folderId: string | null, existing: Set<string>): Promise<Outcome> {
  const fileExt = normalizeExt(file.name);
  const kinds = Object.keys(LIBRARY_KINDS) as LibraryAssetType[];
  const kind = kinds.find((name) => LIBRARY_KINDS[name].extensions.includes(fileExt));
  if (!kind) return 'unsupported';
  if (file.size > MAX_LOCAL_LIBRARY_FILE_BYTES) return 'tooLarge';
  const srcAssetPath = pathForFile(file);
  // Boards refuse empty files, for example of an interrupted download.
  if (!srcAssetPath || file.size === 0) return 'unreadable';
  // The board converts these photos when they are placed there, so the library must show them in the same way.
  const address = URL.createObjectURL(kind === 'image' ? await withStableAppearance(file) : file);
  try {
    const assetId = await contentId(file);
    const thumbnailBuffer = await thumbnailOfFile(file, { kind, address, assetId });
    // A picture that can't be displayed is useless on a board. Other files can still be opened in other programs.
    if (kind === 'image' && !thumbnailBuffer) return 'unreadable';
    const answer = await saveItem({
      item: {
        id: `library_${crypto.randomUUID()}`,
        name: file.name.slice(0, -fileExt.length),
        folderId,
        assetId,
        ...(kind === 'image' && (await sizeOf(address))),
        assetType: kind,
        nodeType: NODE_TYPES[kind],
        fileExt,
        mimeType: file.type || null,
        fileSize: file.size,
      },
      srcAssetPath,
      thumbnailBuffer,
      expectedUserId: currentExpectedUserId(),
    });
    if (answer.success) return 'saved';
    if (answer.duplicate) {
      existing.add(assetId);
      return 'duplicate';
    }
    return answer.reason === 'unsupported_type' ? 'unsupported' : outcomeOf(answer.error);
  } catch (error) {
    console.warn('[library] a file could not be added:', messageOf(error));
    return outcomeOf(messageOf(error));
  } finally {
    URL.revokeObjectURL(address);
  }
}

const outcomeOf = (code: string | undefined): Outcome => (code === 'ENOSPC' ? 'diskFull' : 'failed');

interface FileFacts {
  kind: LibraryAssetType;
  address: string;
  assetId: string;
}

/** Returns null for files that this window can't display. */
async function thumbnailOfFile(file: File, { kind, address, assetId }: FileFacts): Promise<Uint8Array | null> {
  if (kind === 'image') return thumbnailOf(address);
  try {
    const picture = await pictureOf(file, { kind, address, assetId });
    if (!picture) return null;
    const made = URL.createObjectURL(picture);
    return await thumbnailOf(made).finally(() => URL.revokeObjectURL(made));
  } catch (error) {
    console.warn('[library] a file has no picture:', messageOf(error));
    return null;
  }
}

async function pictureOf(file: File, { kind, address, assetId }: FileFacts): Promise<Blob | null> {
  if (kind === 'video') return (await import('../../project/pictures/firstFrame.ts')).firstFrame(address);
  if (kind === 'model_3d') {
    const { drawStill } = await import('../../ai/models/depictModel.ts');
    return drawStill(new Uint8Array(await file.arrayBuffer()));
  }
  // The other document formats can't be rendered here.
  if (documentKindOf(file.name) !== 'pdf') return null;
  const documents = await import('../../board/files/documentPages.ts');
  const pages = await documents.openPages(file, { kind: 'pdf', assetId });
  const { picture } = await documents.firstPageOf(pages).finally(() => pages.loadingTask.destroy());
  return picture;
}

async function sizeOf(address: string): Promise<{ width: number; height: number }> {
  const image = new Image();
  image.src = address;
  await image.decode();
  return { width: image.naturalWidth, height: image.naturalHeight };
}

/** Calculates the same id that boards use for their pictures, so that each picture is stored only once. */
async function contentId(file: File): Promise<string> {
  return new Uint8Array(await crypto.subtle.digest('SHA-256', await file.arrayBuffer())).toHex();
}
