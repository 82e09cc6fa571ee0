/*
 * Puts the search, a list of places and the online catalog into one dialog. The list combines
 * three fixed places with the groups from the catalog store, and the choice is turned into the
 * place that OnlinePage shows. Search text and choice live in this component, so they start afresh
 * when the sheet is opened again.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { OnlinePage, useOnlineCatalog } from '../../../library/online/OnlinePage.tsx';
import { catalog, type OnlinePlace } from '../../../library/online/onlineStore.ts';
import { openPage } from '../../../platform/pages/navigation.ts';
import { Dialog, SearchField, Select } from '../../../ui/index.ts';
import styles from './OnlineSheet.module.css';

/**
 * These names serve as values of the list, as kinds of a place and as parts of the text keys.
 */
const PLACES = ['all', 'recent', 'favorites'] as const;

/** Shows the online library above the board, because a phone has no space for a separate window. */
export function OnlineSheet({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation('library');
  const groups = useStore(catalog, (state) => state.groups);
  // Holds either one of the fixed names or the id of a group, so it is a plain string.
  const [chosen, setChosen] = useState<string>('all');
  const [search, setSearch] = useState('');
  useOnlineCatalog();
  const named = PLACES.find((kind) => kind === chosen);
  const group = groups.find(({ id }) => id === chosen);
  // 'recent' matches no group and becomes { kind: 'recent' }, while the id of a group becomes a
  // place of kind 'group'. If the chosen group is no longer in the store, neither lookup finds
  // anything and 'all' is shown.
  const place: OnlinePlace = group ? { kind: 'group', id: group.id } : { kind: named ?? 'all' };
  return (
    <Dialog open onClose={onClose} title={t('online.title')}>
      <div className={styles.sheet}>
        <SearchField label={t('online.searchAll')} value={search} onChange={setSearch} />
        <Select
          aria-label={t('online.title')}
          allowDeselect={false}
          data={[
            ...PLACES.map((kind) => ({ value: kind, label: t(`online.${kind}`) })),
            ...groups.map(({ id }) => ({ value: id, label: t(`online.groups.${id}`) })),
          ]}
          value={chosen}
          onChange={(value) => value && setChosen(value)}
        />
        <OnlinePage
          place={place}
          search={search}
          onClearSearch={() => setSearch('')}
          onChooseProject={() => openPage('home')}
        />
      </div>
    </Dialog>
  );
}
