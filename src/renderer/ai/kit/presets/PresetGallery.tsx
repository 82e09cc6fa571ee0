/** Shows all presets of the catalog, with filters. Choosing a preset opens its tool. */
import { useCallback, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import {
  PRESET_DOMAINS,
  type PresetCatalogPage,
  type PresetCategory,
  type PresetDetail,
  type PresetDomain,
  type PresetSummary,
} from '../../../../shared/presets/presetCatalog.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { textOf } from '../../../locales/index.ts';
import {
  addToast,
  Button,
  Dialog,
  ListState,
  Message,
  SegmentedControl,
  Select,
  SkeletonTiles,
} from '../../../ui/index.ts';
import { PresetCard, translated } from './PresetCard.tsx';
import { PresetDialog } from './PresetDialog.tsx';
import styles from './Presets.module.css';

interface PresetGalleryProps {
  firstDomain?: PresetDomain;
  onApply: (preset: PresetDetail) => void;
  onClose: () => void;
}

const ALL = 'all';

export function PresetGallery({ firstDomain = 'interior', onApply, onClose }: PresetGalleryProps) {
  const { t } = useTranslation('aiTools');
  const [domain, setDomain] = useState<string>(firstDomain);
  const [categoryId, setCategoryId] = useState<string>(ALL);
  const [open, setOpen] = useState<PresetSummary | null>(null);
  const gallery = usePresetPages({
    domain: domain === ALL ? null : (domain as PresetDomain),
    categoryId: categoryId === ALL ? null : categoryId,
  });
  const categories = gallery.categories.filter((category) => domain === ALL || category.domain === domain);
  return (
    <Dialog open onClose={onClose} title={t('presets.all')} width={880}>
      <div className={styles.gallery}>
        <div className={styles.filters}>
          <SegmentedControl
            aria-label={t('presets.domain')}
            value={domain}
            onChange={(next) => {
              setDomain(next);
              setCategoryId(ALL);
            }}
            data={[ALL, ...PRESET_DOMAINS].map((value) => ({
              value,
              label: t(`presets.domains.${value as PresetDomain | 'all'}`),
            }))}
          />
          <Select
            aria-label={t('presets.category')}
            allowDeselect={false}
            value={categoryId}
            onChange={(next) => next && setCategoryId(next)}
            data={[
              { value: ALL, label: t('presets.allCategories') },
              ...categories.map(({ id, name, nameI18n }) => ({ value: id, label: translated(nameI18n, name) })),
            ]}
          />
        </div>
        <div className={styles.scroll}>
          <ListState
            status={gallery.status}
            failure={t('presets.failed')}
            onRetry={gallery.reload}
            skeleton={<SkeletonTiles count={9} minWidth={200} />}
            isEmpty={gallery.items.length === 0}
            empty={<Message title={t('presets.none')} />}
          >
            <div className={styles.wide}>
              {gallery.items.map((preset) => (
                <PresetCard key={preset.id} preset={preset} onChoose={() => setOpen(preset)} />
              ))}
            </div>
            {gallery.hasMore && (
              <Button variant="quiet" fullWidth onClick={gallery.more}>
                {t('source.more')}
              </Button>
            )}
          </ListState>
        </div>
      </div>
      {open && (
        <PresetDialog
          preset={open}
          onClose={() => setOpen(null)}
          onApply={(preset) => {
            onApply(preset);
            onClose();
          }}
        />
      )}
    </Dialog>
  );
}

interface PresetFilter {
  domain: PresetDomain | null;
  categoryId: string | null;
}

interface PresetPages {
  status: 'loading' | 'failed' | 'ready';
  items: readonly PresetSummary[];
  hasMore: boolean;
}

const NONE: PresetPages = { status: 'loading', items: [], hasMore: false };

function usePresetPages({ domain, categoryId }: PresetFilter) {
  const [pages, setPages] = useState(NONE);
  /** Only the first page contains the categories, so they are kept. */
  const [categories, setCategories] = useState<readonly PresetCategory[]>([]);
  const newest = useRef(0);

  const read = useCallback(
    async (offset: number) => {
      newest.current += 1;
      const asked = newest.current;
      try {
        const page = await readPage({ domain, categoryId }, offset);
        if (asked !== newest.current) return;
        if (page.categories.length) setCategories(page.categories);
        setPages(({ items }) => ({
          status: 'ready',
          items: offset ? [...items, ...page.items] : page.items,
          hasMore: page.hasMore,
        }));
      } catch (error) {
        console.warn('[presets] a page could not be read:', messageOf(error));
        if (asked !== newest.current) return;
        // The loaded presets stay visible, so without a notice, "More" would seem to do nothing.
        if (offset) addToast({ type: 'error', message: textOf('aiTools:presets.failed'), replaceKey: 'presets' });
        else setPages({ ...NONE, status: 'failed' });
      }
    },
    [domain, categoryId],
  );
  const reload = useCallback(() => {
    setPages(NONE);
    void read(0);
  }, [read]);
  useEffect(reload, [reload]);
  return { ...pages, categories, reload, more: () => void read(pages.items.length) };
}

async function readPage(filter: PresetFilter, offset: number): Promise<PresetCatalogPage> {
  const answer = await invokeMain('preset-library:list-all', { ...filter, offset });
  if (!answer.success) throw codedError(answer.error || 'preset_list_failed');
  return answer.page;
}
