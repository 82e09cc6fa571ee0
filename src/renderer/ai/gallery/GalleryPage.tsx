import { Images } from 'lucide-react';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { GALLERY_CATEGORIES, type GalleryCategory, type GalleryPublicItem } from '../../../shared/gallery/gallery.ts';
import { EntryBoundary } from '../../platform/errors/ErrorBoundary.tsx';
import { openPage } from '../../platform/pages/navigation.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { Button, ListState, Message, Select, SkeletonTiles, Tabs } from '../../ui/index.ts';
import { gridStyle, useListWindow, useLoadMore, useTopOfNewResults } from '../../ui/windowing.ts';
import page from '../history/HistoryPage.module.css';
import styles from './Gallery.module.css';
import { GalleryItemDialog } from './GalleryItemDialog.tsx';
import { GalleryPicture } from './GalleryPicture.tsx';
import { usePublicItems } from './galleryLists.ts';
import { LikeButton } from './LikeButton.tsx';
import { OwnSubmissions } from './OwnSubmissions.tsx';

const SHAPE = { height: 250, minWidth: 250, gap: 24 };
const ALL = 'all';

/** Shows the results that users have published, and the account's own submissions. */
export default function GalleryPage({ params }: PageProps) {
  const { t } = useTranslation('gallery');
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const [category, setCategory] = useState<GalleryCategory | null>(null);
  const isMine = params.show === 'mine';
  useTopOfNewResults(scroller, { category, isMine });
  return (
    <div className={page.page} ref={setScroller}>
      <header className={page.header}>
        <h1>{t('title')}</h1>
        {!isMine && (
          <Select
            className={styles.filter}
            aria-label={t('category')}
            allowDeselect={false}
            data={[
              { value: ALL, label: t('allCategories') },
              ...GALLERY_CATEGORIES.map((value) => ({ value, label: t(`categories.${value}`) })),
            ]}
            value={category ?? ALL}
            onChange={(value) => setCategory(GALLERY_CATEGORIES.find((known) => known === value) ?? null)}
          />
        )}
        <Button variant="primary" icon={Images} onClick={() => openPage('history')}>
          {t('choose')}
        </Button>
      </header>
      <Tabs
        className={styles.tabs}
        value={isMine ? 'mine' : 'everyone'}
        onChange={(next) => openPage('gallery', next === 'mine' ? { show: 'mine' } : {})}
      >
        <Tabs.List>
          <Tabs.Tab value="everyone">{t('everyone')}</Tabs.Tab>
          <Tabs.Tab value="mine">{t('mine')}</Tabs.Tab>
        </Tabs.List>
      </Tabs>
      {isMine ? <OwnSubmissions /> : <PublicItems scroller={scroller} category={category} />}
    </div>
  );
}

interface PublicItemsProps {
  scroller: HTMLElement | null;
  category: GalleryCategory | null;
}

function PublicItems({ scroller, category }: PublicItemsProps) {
  const { t } = useTranslation('gallery');
  const list = usePublicItems(category);
  const [openId, setOpenId] = useState<string | null>(null);
  const openItem = list.items.find(({ id }) => id === openId);
  return (
    <ListState
      status={list.status}
      failure={t('failed')}
      onRetry={list.reload}
      skeleton={<SkeletonTiles count={9} height={SHAPE.height} minWidth={SHAPE.minWidth} />}
      isEmpty={list.items.length === 0}
      empty={<Message icon={Images} title={t('empty')} detail={t('emptyDetail')} />}
    >
      <Cards scroller={scroller} list={list} onOpen={setOpenId} />
      {openItem && (
        <GalleryItemDialog
          item={openItem}
          onChange={(changes) => list.change(openItem.id, changes)}
          onClose={() => setOpenId(null)}
        />
      )}
    </ListState>
  );
}

interface CardsProps {
  scroller: HTMLElement | null;
  list: ReturnType<typeof usePublicItems>;
  onOpen: (id: string) => void;
}

function Cards({ scroller, list, onOpen }: CardsProps) {
  const { t } = useTranslation('gallery');
  const { items, cursor } = list;
  const grid = useRef<HTMLUListElement>(null);
  const drawn = useListWindow(scroller, grid, SHAPE, items.length);
  useLoadMore(cursor !== null && drawn.to >= items.length - drawn.columns, cursor, list.more);
  return (
    <ul ref={grid} className={page.list} aria-label={t('title')} style={gridStyle(drawn, SHAPE)}>
      {items.slice(drawn.from, drawn.to).map((item) => (
        <EntryBoundary key={item.id} name={item.title ?? t('untitled')}>
          <li className={styles.card}>
            <button
              type="button"
              className={styles.open}
              aria-label={t('open', { title: item.title ?? t('untitled') })}
              onClick={() => onOpen(item.id)}
            >
              <GalleryPicture path={item.media.thumb} />
            </button>
            <div className={styles.caption}>
              <span>
                <b title={item.title ?? undefined}>{item.title ?? t('untitled')}</b>
                <small>{authorOf(item) ?? t('anonymous')}</small>
              </span>
              <LikeButton item={item} onChange={(changes) => list.change(item.id, changes)} />
            </div>
          </li>
        </EntryBoundary>
      ))}
    </ul>
  );
}

export function authorOf({ author }: GalleryPublicItem): string | null {
  return author.display === 'nickname' ? author.name : null;
}
