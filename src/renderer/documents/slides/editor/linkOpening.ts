/** Opens the links on a page: with Ctrl and a click, with a click if the page is read-only, or from the context menu. */
import { Point, type TPointerEvent, util } from 'fabric';
import { isSlideLink, linkedPageId } from '../../../../shared/drawing/slideLinks.ts';
import { openExternalLink } from '../../../platform/openExternalLink.ts';
import type { SlideCanvas } from '../canvas/slideCanvas.ts';
import { linkAreas } from '../objects/linkAreas.ts';
import type { SlideSession } from '../session/slideSession.ts';

export function createLinkOpening(
  { canvas, page }: Pick<SlideCanvas, 'canvas' | 'page'>,
  session: Pick<SlideSession, 'store' | 'openPage'>,
  onFailure: (error: unknown) => void,
) {
  /** Returns the URL of a website, or the link to a page that still exists. */
  function linkAt(event: TPointerEvent): string | undefined {
    const point = canvas.getScenePoint(event);
    const objects = canvas.getObjects().filter(({ sornDraft }) => !sornDraft);
    const link = linkAreas(objects).findLast(({ matrix, left, top, width, height }) => {
      const { x, y } = new Point(point).transform(util.invertTransform(matrix));
      return x >= left && x <= left + width && y >= top && y <= top + height;
    })?.url;
    return link && isSlideLink(link) && !targetOf(link) ? undefined : link;
  }

  function targetOf(link: string): string | undefined {
    const { document } = session.store.getState();
    return linkedPageId(link, document?.pages ?? [], document?.activePageId);
  }

  async function open(link: string): Promise<void> {
    const target = isSlideLink(link) && targetOf(link);
    if (target) return session.openPage(target);
    await openExternalLink(link);
  }

  canvas.on('mouse:up', ({ e, isClick }) => {
    const isWanted = page()?.isReadOnly || e.ctrlKey || e.metaKey;
    if (!isClick || !isWanted || ('button' in e && e.button !== 0)) return;
    const link = linkAt(e);
    if (link) void open(link).catch(onFailure);
  });

  return { linkAt, open: (link: string) => void open(link).catch(onFailure) };
}
