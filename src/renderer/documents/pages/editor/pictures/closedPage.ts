/**
 * Adds images and pasted text to a page that the user has left during the upload. Photos of a site can take minutes, and the
 * user would have to add the missing ones again.
 */
import type { PageRecord } from '../../../../../shared/channels/pages.ts';
import type { PageBlock } from '../../../../../shared/pages/pageBlocks.ts';
import { invokeMain } from '../../../../bridge/index.ts';
import { i18n } from '../../../../locales/index.ts';
import { holdWindowDuring } from '../../../../platform/closing/holdWindowDuring.ts';
import { addToast } from '../../../../ui/index.ts';
import { pages } from '../../state/index.ts';
import { delayPageCopiesDuring } from '../../state/pictureInserts.ts';
import type { PlaceBesideBlock } from '../currentBlock.ts';
import { uploadPageImage } from './pagePictures.ts';

/** Adds them beside the block, or at the end if it was deleted. Shows a message when they are in the page. */
export function addToClosedPage(page: PageRecord, files: readonly File[], place: PlaceBesideBlock): Promise<void> {
  const added = delayPageCopiesDuring(page, addAll(page, files, place));
  return holdWindowDuring(added, 'close_import_running');
}

async function addAll(page: PageRecord, files: readonly File[], place: PlaceBesideBlock): Promise<void> {
  const images: PageBlock[] = [];
  for (const file of files) {
    try {
      const url = await uploadPageImage(file, invokeMain, page);
      images.push({ id: crypto.randomUUID(), type: 'image', props: { url, name: file.name }, children: [] });
    } catch (error) {
      console.warn('[pages] an image could not be added to a closed page:', error);
    }
  }
  const isAdded = images.length > 0 && (await addBlocksToClosedPage(page, images, place));
  const missing = files.length - (isAdded ? images.length : 0);
  const message = missing ? i18n.t('pages:editor.pictureLeft') : i18n.t('pages:editor.picturesCopied');
  addToast({ type: missing ? 'error' : 'success', message, replaceKey: 'page-picture' });
}

/** Returns false if the page can't be changed now, for example because it was deleted. */
export function addBlocksToClosedPage(
  page: PageRecord,
  added: readonly PageBlock[],
  place: PlaceBesideBlock,
): Promise<boolean> {
  const changed = pages.detail.changeClosed(page.id, (content) => withBlocksAt(content, place, added));
  return delayPageCopiesDuring(page, changed);
}

function withBlocksAt(
  content: readonly PageBlock[],
  { blockId, isAbove }: PlaceBesideBlock,
  added: readonly PageBlock[],
): PageBlock[] {
  let isPlaced = false;
  const hasText = added.some(({ type }) => type !== 'image');
  /** In a row of images, each line of a text would become a column. */
  const isRowAbove = ({ type, children }: PageBlock) =>
    hasText && type === 'imageRow' && children?.some(({ id }) => id === blockId);
  const place = (blocks: readonly PageBlock[]): PageBlock[] =>
    blocks.flatMap((block) => {
      if (block.id !== blockId && !isRowAbove(block))
        return [block.children?.length ? { ...block, children: place(block.children) } : block];
      isPlaced = true;
      return isAbove && block.id === blockId ? [...added, block] : [block, ...added];
    });
  const placed = place(content);
  return isPlaced ? placed : [...placed, ...added];
}
