/** Lists the furniture of the online library that has a 3D model, and plain volumes for everything else. */
import { BoxSelect, SearchX } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { onlineItemName } from '../../../../shared/library/online/itemName.ts';
import type { OnlineLibraryListItem } from '../../../../shared/library/online/onlineRecords.ts';
import { matchesQuery } from '../../../../shared/records/matchesQuery.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import { createPromiseCache, invokeMain } from '../../../bridge/index.ts';
import { i18n } from '../../../locales/index.ts';
import { useLoaded } from '../../../platform/useLoaded.ts';
import { Button, Message, SearchField, Select, SkeletonTiles } from '../../../ui/index.ts';
import { PictureGrid } from '../../kit/source/PictureGrid.tsx';
import { ItemPicture } from '../../visualizer/MaterialPicker.tsx';
import { addFurniture, type NewFurniture } from '../furniture/furnitureEdits.ts';
import { type FurnitureKindId, KIND_IDS, kindOfNames } from '../furniture/kinds.ts';
import { warnOfFullRoom } from '../furniture/warnOfFullRoom.ts';
import type { ConceptEditor } from '../useConceptEditor.ts';
import styles from './Steps.module.css';

const PAGE = 80;
/**
 * Together with PAGE this caps the catalog at ten requests of 80, so items past the first 800
 * aren't read even if the library has more.
 */
const MOST_PAGES = 10;
/**
 * Repeated failures lead to attempts after roughly 20, 40 and 60 seconds, so an automatic attempt
 * soon falls after the minute described below.
 */
const RETRY_MS = 20_000;

interface CatalogItem {
  item: OnlineLibraryListItem;
  kind: FurnitureKindId;
  /**
   * Comes from the manifest entry of the 3D model. If it is undefined, the new piece is added
   * without a size, as a plain volume is.
   */
  sizeMm: readonly number[] | undefined;
}

export function FurnitureCatalog({ editor }: { editor: ConceptEditor }) {
  const { t } = useTranslation('common');
  const { brief, change, select } = editor;
  const [kind, setKind] = useState<FurnitureKindId | null>(null);
  const [search, setSearch] = useState('');

  // Adds a catalog item or a plain volume. If addFurniture returns nothing, the brief and the
  // selection stay as they are and the user gets a warning.
  function add(furniture: NewFurniture): void {
    const added = addFurniture(brief, furniture);
    if (!added) {
      warnOfFullRoom();
      return;
    }
    // The result holds the id of the new piece next to the changes of the brief, so the id is
    // split off first. The change has to come before the selection, because FurnitureStep looks
    // the selected id up in the brief. Once it finds the piece, its settings replace this catalog.
    const { id, ...changes } = added;
    change(changes);
    select({ kind: 'furniture', id });
  }

  return (
    <>
      <SearchField label={t('conceptToImage.furniture.search')} value={search} onChange={setSearch} />
      <Select
        aria-label={t('conceptToImage.furniture.kind')}
        placeholder={t('conceptToImage.furniture.allKinds')}
        clearable
        value={kind}
        onChange={(next) => setKind(next as FurnitureKindId | null)}
        data={KIND_IDS.map((value) => ({ value, label: t(`conceptToImage.furniture.kinds.${value}`) }))}
      />
      {kind && (
        <Button
          size="sm"
          icon={BoxSelect}
          title={t('conceptToImage.furniture.blockHint')}
          onClick={() => add({ kind })}
        >
          {t('conceptToImage.furniture.addBlock')}
        </Button>
      )}
      <CatalogItems
        kind={kind}
        search={search}
        onPick={({ item, kind: itemKind, sizeMm }) =>
          add({ kind: itemKind, item: { itemId: item.id, name: item.name }, ...(sizeMm && { sizeMm }) })
        }
      />
    </>
  );
}

interface CatalogItemsProps {
  kind: FurnitureKindId | null;
  search?: string;
  onPick: (item: CatalogItem) => void;
}

/** Caches the list, because it is shown again whenever no piece is selected. */
const catalog = createPromiseCache<CatalogItem[]>({ maxEntries: 1 });

export function CatalogItems({ kind, search = '', onPick }: CatalogItemsProps) {
  const { t } = useTranslation('common');
  // Everything is cached under one key, so the full catalog and the suggestions in FurnitureLook
  // share one loaded list. Kind and search are therefore applied afterwards, on the loaded
  // entries, and changing them causes no new request.
  const [loaded, retry] = useLoaded(async () => (await catalog.resolve('all', readCatalog)) ?? []);
  // After a failure, the main process doesn't ask the server again for a minute. So a manual retry may be too early,
  // and the list is also reloaded automatically.
  useEffect(() => {
    // Each new failure starts one timer, and the other states start none, so the retries end as
    // soon as the list is ready.
    if (loaded.status !== 'failed') return;
    const timer = setTimeout(() => void retry(), RETRY_MS);
    // Stops a pending retry when the state changes, for example after a manual retry, or when the
    // list is unmounted.
    return () => clearTimeout(timer);
  }, [loaded, retry]);
  const items = useMemo(() => {
    // The names are translated before the filter runs, so a search matches the name on the tile.
    // onPick passes on the same translated name, which then ends up in the brief.
    const all = (loaded.status === 'ready' ? loaded.value : []).map((each) => ({
      ...each,
      item: { ...each.item, name: onlineItemName(each.item, i18n.language) },
    }));
    // Name and tags form one text for the search: an item named "Oslo" with the tags "sofa" and
    // "grey" is matched as "Oslo sofa grey".
    const isFound = ({ name, tags }: OnlineLibraryListItem) => matchesQuery([name, ...tags].join(' '), search);
    return all.filter((each) => (!kind || each.kind === kind) && isFound(each.item));
  }, [loaded, kind, search]);
  return (
    <>
      {loaded.status === 'loading' && <SkeletonTiles count={6} minWidth={110} />}
      {loaded.status === 'failed' && (
        <Message title={t('conceptToImage.furniture.loadFailed')}>
          <Button onClick={() => void retry()}>{t('actions.retry')}</Button>
        </Message>
      )}
      {loaded.status === 'ready' && items.length === 0 && (
        <Message icon={SearchX} title={t('conceptToImage.furniture.empty')} />
      )}
      <div className={styles.catalog}>
        <PictureGrid
          pictures={items.map((each) => ({
            key: each.item.id,
            name: each.item.name,
            picture: (
              <>
                <ItemPicture item={each.item} />
                <small>{each.item.name}</small>
              </>
            ),
            pick: () => onPick(each),
          }))}
        />
      </div>
    </>
  );
}

/**
 * Reads the manifest of 3D models first, then the pages of the library one after another, and
 * joins the two by item id.
 */
async function readCatalog(): Promise<CatalogItem[]> {
  const manifest = await invokeMain('furniture-3d:manifest');
  // A refusal arrives as a value, not as an exception. Throwing it turns it into the 'failed'
  // state, which shows the retry button and starts the timer.
  if (!manifest.ok) throw codedError(manifest.code);
  const found: OnlineLibraryListItem[] = [];
  for (let page = 0; page < MOST_PAGES; page += 1) {
    const { items, hasMore } = await invokeMain('online-library:list-items', {
      fileType: '3d',
      limit: PAGE,
      offset: page * PAGE,
    });
    found.push(...items);
    if (!hasMore) break;
  }
  // Sorts by the order of KIND_IDS. The sort is stable, so items of the same kind keep the order
  // in which the library returned them.
  return found
    .flatMap((item) => {
      // The id is lowercased for the lookup, so the keys of the manifest have to be lowercase too.
      const model = memberOf(manifest.items, item.id.toLowerCase());
      // A pendant lamp is recognized by its manifest entry, whatever its name says. For other
      // items the kind is derived from the untranslated name and the tags.
      const kind = model?.lamp === 'pendant' ? 'pendant' : kindOfNames([item.name, ...item.tags]);
      // An item without a model or without a recognized kind is left out, as it could be neither
      // shown in 3D nor sorted.
      return model && kind ? [{ item, kind, sizeMm: model.sizeMm }] : [];
    })
    .toSorted((one, other) => KIND_IDS.indexOf(one.kind) - KIND_IDS.indexOf(other.kind));
}
