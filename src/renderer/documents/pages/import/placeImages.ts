import { PAGE_INLINE_IMAGE_TYPE, type PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import { isRecord, listOf, recordOf } from '../../../../shared/records/looseValues.ts';

/** Replaces the image indexes of an imported document with addresses. Images without an address are removed. */
export function placeImages(blocks: readonly PageBlock[], addresses: readonly (string | null)[]): PageBlock[] {
  const placed = (props: unknown) => {
    const { importedImage, ...others } = recordOf(props);
    const url = addresses[Number(importedImage)];
    return url ? { ...others, url } : null;
  };
  const placeInLine = (items: unknown) =>
    listOf(items).flatMap((item) => {
      if (!isRecord(item) || item.type !== PAGE_INLINE_IMAGE_TYPE) return [item];
      const props = placed(item.props);
      return props ? [{ ...item, props }] : [];
    });
  const placeInContent = (content: unknown): unknown => {
    if (Array.isArray(content)) return placeInLine(content);
    if (!isRecord(content) || !Array.isArray(content.rows)) return content;
    const rows = content.rows.map((row) => ({
      ...recordOf(row),
      cells: listOf(recordOf(row).cells).map((cell) => ({
        ...recordOf(cell),
        content: placeInLine(recordOf(cell).content),
      })),
    }));
    return { ...content, rows };
  };
  return blocks.flatMap((block): PageBlock[] => {
    const children = placeImages(block.children ?? [], addresses);
    if (block.type !== 'image') return [{ ...block, content: placeInContent(block.content), children }];
    const props = placed(block.props);
    return props ? [{ ...block, props, children }] : [];
  });
}
