/**
 * The Word and Hangul files that we write can't hold images within a line of text. Each becomes an image block below
 * its text, so that it isn't lost.
 */
import { PAGE_INLINE_IMAGE_TYPE, type PageBlock, parsePageAssetUrl } from '../../../../shared/pages/pageBlocks.ts';
import { type LooseRecord, listOf, recordOf } from '../../../../shared/records/looseValues.ts';

export function withImagesBelowText(blocks: readonly PageBlock[]): PageBlock[] {
  let count = 0;
  function place(block: PageBlock): PageBlock {
    const images = inlineImagesOf(block.content).map(({ url, previewWidth }): PageBlock => {
      count += 1;
      return { id: `inline-image-${count}`, type: 'image', props: { url, previewWidth } };
    });
    // Pages of other programs can contain images without an id, which the main process needs for their bytes.
    if (block.type === 'image' && !block.id) count += 1;
    const id = block.id || (block.type === 'image' && `image-${count}`);
    // As children, they don't interrupt a numbered list.
    return { ...block, ...(id && { id }), children: [...images, ...(block.children ?? []).map(place)] };
  }
  return blocks.map(place);
}

/** Returns the properties of the images. Those that are still being uploaded have no address and are left out. */
function inlineImagesOf(content: unknown): LooseRecord[] {
  const items = Array.isArray(content) ? content : listOf(recordOf(content).rows).flatMap(itemsOfRow);
  return items
    .map(recordOf)
    .filter(({ type }) => type === PAGE_INLINE_IMAGE_TYPE)
    .map(({ props }) => recordOf(props))
    .filter(({ url }) => parsePageAssetUrl(url) !== null);
}

function itemsOfRow(row: unknown): unknown[] {
  return listOf(recordOf(row).cells).flatMap((cell) => (Array.isArray(cell) ? cell : listOf(recordOf(cell).content)));
}
