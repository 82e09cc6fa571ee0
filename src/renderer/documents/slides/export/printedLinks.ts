/** Makes the links on a page clickable in its PDF. */
import type { FabricObject } from 'fabric';
import { escapeHtml } from '../../../../shared/board/text/html.ts';
import { isSlideLink, linkedPageId } from '../../../../shared/drawing/slideLinks.ts';
import { linkAreas } from '../objects/linkAreas.ts';

/** Returns a transparent link over each linked area. `pageIds` are the pages of the PDF. */
export function printedLinks(
  objects: readonly FabricObject[],
  { pageIds = [], pageId }: { pageIds?: readonly string[]; pageId?: string } = {},
): string {
  const pages = pageIds.map((id) => ({ id }));
  return linkAreas(objects)
    .map(({ url, matrix, left, top, width, height }) => {
      const target = isSlideLink(url) ? linkedPageId(url, pages, pageId) : undefined;
      if (isSlideLink(url) && !target) return '';
      const place = `left:${left}px;top:${top}px;width:${width}px;height:${height}px`;
      const address = target ? `#${target}` : escapeHtml(url);
      return `<span style="transform:matrix(${matrix.join()})"><a href="${address}" style="${place}"></a></span>`;
    })
    .join('');
}
