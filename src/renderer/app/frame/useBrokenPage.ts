import { useEffect } from 'react';
import { i18n, textOf } from '../../locales/index.ts';
import { type Place, placeOf } from '../../platform/pages/navigation.ts';
import { pageAt } from '../../platform/pages/pageRegistry.ts';
import { projects } from '../../project/index.ts';
import { forgetLastPage } from '../../project/lifetime.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { addToast } from '../../ui/index.ts';

/**
 * Stays on the home page if the last page has hung or crashed, and says which one it was. Opened again, it could lock the
 * user out of everything else. Call this before the last page is restored.
 */
export function useBrokenPage(): void {
  useEffect(() => {
    const query = new URLSearchParams(location.search);
    const broken = placeOf(query.get('broken') ?? '');
    if (!query.has('broken')) return;
    forgetLastPage();
    query.delete('broken');
    history.replaceState(null, '', `?${query}`);
    if (broken.route !== 'home') void showNotice(broken);
  }, []);
}

async function showNotice(place: Place): Promise<void> {
  const title = await nameOf(place);
  addToast({ type: 'warning', title, message: i18n.t('common:broken.notOpened'), duration: 0 });
}

async function nameOf({ route, params }: Place): Promise<string | undefined> {
  const { findDocuments } = await import('../../library/materials/findDocuments.ts');
  // The project's name is enough if the documents can't be read.
  const documents = await findDocuments('').catch(() => []);
  const ids = Object.values(params);
  const document = documents.find(({ id }) => ids.includes(id.slice(id.indexOf(':') + 1)));
  const page = pageAt(route);
  return (
    document?.title ??
    findBoard(projects.store.getState().projects, params.id)?.board.name ??
    (page && textOf(page.title))
  );
}
