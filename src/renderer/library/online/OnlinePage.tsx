/*
 * Finds the group and folder that belong to the selected place, derives a title and a key from
 * them, and shows either the reference photos or the materials. The groups come from the shared
 * catalog store, so the page is rendered again when they change. A separate hook starts reading
 * that catalog and the favorites at the first sign of use, and reads the favorites again whenever
 * the main process reports a change.
 */
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { folderLabel } from '../../ai/visualizer/folderLabel.ts';
import { useMainEvent } from '../../bridge/index.ts';
import { MaterialsPage } from './MaterialsPage.tsx';
import { importLegacyFavorites, readFavorites } from './onlineFavorites.ts';
import { catalog, type OnlinePlace, readCatalog } from './onlineStore.ts';
import { ReferencesPage } from './ReferencesPage.tsx';

interface OnlinePageProps {
  place: OnlinePlace;
  search: string;
  onClearSearch: () => void;
  onChooseProject: () => void;
}

export function OnlinePage({ place, ...actions }: OnlinePageProps) {
  const { t } = useTranslation('library');
  const groups = useStore(catalog, (state) => state.groups);
  // A folder leads to the group that contains it. The places without an id match no group.
  const group = groups.find(({ id, folderIds }) =>
    place.kind === 'group' ? id === place.id : place.kind === 'folder' && folderIds.includes(place.id),
  );
  const folder = place.kind === 'folder' ? group?.folders.find(({ id }) => id === place.id) : undefined;
  // A group or folder that is not among the current groups takes the title of 'all', as there is
  // no text for its own kind.
  const named = place.kind === 'all' || place.kind === 'recent' || place.kind === 'favorites' ? place.kind : 'all';
  const title = folder ? folderLabel(folder) : t(group ? `online.groups.${group.id}` : `online.${named}`);
  // A new key makes React mount the page afresh, so state such as the filters of ReferencesPage
  // does not carry over to another place.
  const key = 'id' in place ? place.id : place.kind;
  return group?.id === 'references' ? (
    <ReferencesPage key={key} folderIds={group.folderIds} title={title} {...actions} />
  ) : (
    <MaterialsPage key={key} place={place} title={title} {...actions} />
  );
}

/** The library window is created at every start, but hidden. So the catalog is only loaded once the user opens it. */
export function useOnlineCatalog(): void {
  useEffect(() => {
    const ending = new AbortController();
    const read = () => {
      // Removes all three listeners before reading, so whichever event comes first starts the only
      // read of this kind.
      ending.abort();
      void readCatalog();
      // The import has to come second, because it needs the account scope that `readFavorites`
      // puts in the store.
      readFavorites()
        .then(importLegacyFavorites)
        .catch((error) => console.warn('[library] the favorites could not be read:', messageOf(error)));
    };
    for (const use of ['pointermove', 'keydown', 'focus']) addEventListener(use, read, { signal: ending.signal });
    // A window that already has the focus gets no focus event, so it reads at once.
    if (document.hasFocus()) read();
    return () => ending.abort();
  }, []);
  useMainEvent('online-library:favorites-changed', () => void readFavorites());
}
