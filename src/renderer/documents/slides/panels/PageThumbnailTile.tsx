import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { PublicDrawingPageSummary } from '../../../../shared/drawing/drawingDocument.ts';
import type { DrawingPageSetup } from '../../../../shared/drawing/pageSetup.ts';
import { givenPageTitle } from '../canvas/overlay.ts';
import { thumbnailKey } from '../session/thumbnails.ts';
import { useSlides, useWorkspace } from '../workspaceContext.ts';
import styles from './PageStrip.module.css';

export interface PageThumbnailTileProps {
  page: PublicDrawingPageSummary;
  number: number;
  pageSetup: DrawingPageSetup;
  isOpen: boolean;
  onOpen: () => void;
}

export function PageThumbnailTile({ page, number, pageSetup, isOpen, onOpen }: PageThumbnailTileProps) {
  const { t } = useTranslation('markup');
  const { thumbnails } = useWorkspace();
  const tile = useRef<HTMLButtonElement>(null);
  const { width, height } = pageSetup;
  const paper = `${width} ${height}`;
  const masterRevision = useSlides(({ document }) => document?.masterPage.revision);
  const isMasterOpen = useSlides((state) => state.isMasterOpen);
  const look = `${paper} ${masterRevision}`;
  const drawn = useStore(thumbnails.store, (pictures) => pictures[thumbnailKey(page, look)]);
  const picture = page.thumbnailUrl ?? drawn;
  // Every save of a new page makes its thumbnail outdated. The last one stays visible until the next one is stored,
  // otherwise the tile would flicker.
  const last = useRef<{ picture: string; paper: string } | null>(null);
  if (picture) last.current = { picture, paper };
  const shown = last.current?.paper === paper ? last.current.picture : undefined;
  const isRenewedBySession = useSlides(({ access }) => access === 'editing') && isOpen && shown !== undefined;
  // There may be hundreds of pages, so only the visible ones are drawn.
  useEffect(() => {
    // While the user edits the master page, each save changes the look of all pages.
    if (picture || isRenewedBySession || isMasterOpen || !tile.current) return;
    const watcher = new IntersectionObserver(([entry]) => entry?.isIntersecting && thumbnails.request(page, look));
    watcher.observe(tile.current);
    return () => watcher.disconnect();
  }, [picture, isRenewedBySession, isMasterOpen, page, look, thumbnails]);
  return (
    <button
      ref={tile}
      type="button"
      className={styles.picture}
      style={{ aspectRatio: `${width} / ${height}` }}
      aria-label={[number, givenPageTitle(page.title)].filter(Boolean).join(' · ')}
      aria-current={isOpen ? 'page' : undefined}
      onClick={onOpen}
    >
      {shown ? (
        <img src={shown} alt="" draggable={false} loading="lazy" />
      ) : (
        <span>{`${number} · ${t('pages.previewStatus.none')}`}</span>
      )}
    </button>
  );
}
