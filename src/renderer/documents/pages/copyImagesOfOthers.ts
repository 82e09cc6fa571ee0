/** Copies the images of a page that is saved in another project, where the images of other people can't be read. */
import { createPermits } from '../../../shared/async/permits.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { toPageAssetUrl } from '../../../shared/pages/pageBlocks.ts';
import { extractPageImageAssetIds } from '../../../shared/pages/pageImages.ts';
import { i18n } from '../../locales/index.ts';
import { accountAssets, createAccountAssets, type StoredAssets } from '../../project/pictures/accountAssets.ts';
import { addToast } from '../../ui/index.ts';
import { storePageImage } from './editor/pictures/pagePictures.ts';
import type { PageContent } from './state/pageKind.ts';

/** Each image is in memory while it is saved. */
const COPIES_AT_ONCE = 3;

type Files = Pick<StoredAssets, 'readFile'>;

/**
 * Returns the content with the addresses of the copies, and tells the user how many images are missing. `boardId` is the
 * project of the original, or null if it is unknown.
 */
export async function copyImagesOfOthers(
  content: PageContent,
  boardId: ProjectId | null,
  {
    own = accountAssets,
    others = boardId ? createAccountAssets({ sharedBoardId: boardId }) : null,
    store = (file) => storePageImage(file, undefined),
  }: { own?: Files; others?: Files | null; store?: (file: Blob) => Promise<string> } = {},
): Promise<PageContent> {
  const copies = new Map<string, string>();
  const permits = createPermits(COPIES_AT_ONCE);
  let count = 0;

  async function copy(assetId: string): Promise<void> {
    const isOwn = await own.readFile(assetId).then(
      () => true,
      () => false, // It belongs to somebody else.
    );
    if (isOwn) return;
    try {
      const file = await others?.readFile(assetId);
      if (file) copies.set(toPageAssetUrl(assetId) ?? '', await store(file));
      else count += 1;
    } catch (error) {
      console.warn('[pages] an image could not be copied to another project:', messageOf(error));
      count += 1;
    }
  }

  await Promise.all(extractPageImageAssetIds(content).map((assetId) => permits.run(() => copy(assetId))));
  if (count > 0) {
    await i18n.loadNamespaces('pages');
    addToast({ type: 'warning', message: i18n.t('pages:editor.picturesFailed', { count }), duration: 0 });
  }
  if (copies.size === 0) return content;
  return JSON.parse(JSON.stringify(content), (key, value) => (key === 'url' && copies.get(value)) || value);
}
