/** Finds the images of a page that is saved as a Word or Hangul file. Their bytes are passed on by these ids. */
import { PAGE_INLINE_IMAGE_TYPE, type PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import { isRecord, listOf, recordOf, textOf } from '../../../../shared/records/looseValues.ts';

export interface ImageForOffice {
  id: string;
  url: string;
  /** Whether the image is part of a line, such as a seal beside a name. */
  isInline: boolean;
}

/** Returns the blocks with an id for each image, and the images in reading order. */
export function withImageIds(blocks: readonly PageBlock[]): { blocks: PageBlock[]; images: ImageForOffice[] } {
  const images: ImageForOffice[] = [];

  function place(block: PageBlock): PageBlock {
    // Pages of other programs can contain images without an id.
    const id = block.id || (block.type === 'image' && `image-${images.length + 1}`);
    if (block.type === 'image' && id) images.push({ id, url: textOf(recordOf(block.props).url), isInline: false });
    const content = Array.isArray(block.content) ? block.content.map(placeInline) : placeInRows(block.content);
    return { ...block, ...(id && { id }), content, children: (block.children ?? []).map(place) };
  }

  function placeInRows(content: unknown): unknown {
    if (!isRecord(content) || !Array.isArray(content.rows)) return content;
    const rows = content.rows.map((row) => ({ ...recordOf(row), cells: listOf(recordOf(row).cells).map(placeInCell) }));
    return { ...content, rows };
  }

  function placeInCell(cell: unknown): unknown {
    if (Array.isArray(cell)) return cell.map(placeInline);
    return isRecord(cell) ? { ...cell, content: listOf(cell.content).map(placeInline) } : cell;
  }

  function placeInline(item: unknown): unknown {
    const url = isRecord(item) && item.type === PAGE_INLINE_IMAGE_TYPE ? textOf(recordOf(item.props).url) : '';
    // Images that are still being uploaded have no address.
    if (!url) return item;
    const id = `inline-image-${images.length + 1}`;
    images.push({ id, url, isInline: true });
    return { ...recordOf(item), props: { ...recordOf(recordOf(item).props), id } };
  }

  return { blocks: blocks.map(place), images };
}
