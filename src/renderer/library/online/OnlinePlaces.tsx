/*
 * Builds the navigation rows for the online catalog: three fixed places, then the groups from the
 * catalog store. The component keeps no state of its own. A click reports the place through
 * `onPlace`, and the `place` that comes back decides which row is marked and which group is
 * unfolded.
 */
import { Armchair, Clock, Folder, Images, LayoutGrid, Star } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { FolderGroup } from '../../../shared/library/online/folderGroups.ts';
import { folderLabel } from '../../ai/visualizer/folderLabel.ts';
import styles from '../../ui/placePanel.module.css';
import { PlaceRow } from '../../ui/placeRows.tsx';
import { catalog, type OnlinePlace } from './onlineStore.ts';

/**
 * Group ids without an entry here get the plain folder icon.
 */
const ICONS = { furniture: Armchair, references: Images } as const;

interface OnlinePlacesProps {
  place: OnlinePlace | null;
  onPlace: (place: OnlinePlace) => void;
}

/** Shows the folders of the catalog in the left panel, grouped and collapsible. */
export function OnlinePlaces({ place, onPlace }: OnlinePlacesProps) {
  const { t } = useTranslation('library');
  const groups = useStore(catalog, (state) => state.groups);
  // Places without an id are compared by kind alone. A group and a folder with the same id remain
  // different places.
  const isCurrent = (other: OnlinePlace) =>
    place?.kind === other.kind && ('id' in other ? 'id' in place && place.id === other.id : true);
  // The key joins kind and id, so a group and a folder may share an id without a clash between
  // their rows.
  const rowOf = (to: OnlinePlace, icon: typeof Star, label: string, count?: number, depth = 0) => (
    <PlaceRow
      key={`${to.kind} ${'id' in to ? to.id : ''}`}
      icon={icon}
      label={label}
      count={count}
      depth={depth}
      isCurrent={isCurrent(to)}
      to={() => onPlace(to)}
    />
  );
  // A group stays unfolded while one of its folders is selected; otherwise the selected row would
  // vanish. A group with a single folder never unfolds, since the list below requires more than
  // one.
  const isOpen = ({ id, folderIds }: FolderGroup) =>
    (place?.kind === 'group' && place.id === id) || (place?.kind === 'folder' && folderIds.includes(place.id));

  return (
    <>
      <header className={styles.heading}>
        <h2>{t('online.title')}</h2>
      </header>
      <ul>
        {rowOf({ kind: 'all' }, LayoutGrid, t('online.all'))}
        {rowOf({ kind: 'recent' }, Clock, t('online.recent'))}
        {rowOf({ kind: 'favorites' }, Star, t('online.favorites'))}
        {groups.flatMap((group) => [
          rowOf(
            { kind: 'group', id: group.id },
            ICONS[group.id as keyof typeof ICONS] ?? Folder,
            t(`online.groups.${group.id}`),
            group.count,
          ),
          ...(group.folders.length > 1 && isOpen(group)
            ? group.folders.map((folder) =>
                rowOf({ kind: 'folder', id: folder.id }, Folder, folderLabel(folder), folder.count, 1),
              )
            : []),
        ])}
      </ul>
    </>
  );
}
