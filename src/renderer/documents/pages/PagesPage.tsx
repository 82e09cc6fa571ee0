import { ChevronLeft } from 'lucide-react';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { useReturnToWindow } from '../../platform/useReturnToWindow.ts';
import { useCanEditProjectItems } from '../../project/access/editRights.ts';
import { projects } from '../../project/index.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { labelBack, linkBack } from '../items/linkBack.ts';
import { PageDetail } from './detail/PageDetail.tsx';
import { PageSelectPrompt } from './detail/PageSelectPrompt.tsx';
import { PageList } from './list/PageList.tsx';
import styles from './PagesPage.module.css';
import { leavePage } from './pageCommands.ts';
import { pages } from './state/index.ts';

/** Shows the list of a project's pages, or the open page. */
export default function PagesPage({ params: { id = '', page, canvas } }: PageProps) {
  const { t } = useTranslation(['pages', 'estimate']);
  const folders = useStore(projects.store, (state) => state.projects);
  const place = findBoard(folders, id);
  const canEdit = useCanEditProjectItems(id);
  useEffect(() => {
    pages.store.setState({ activeBoardId: id });
    void pages.lists.loadPages(id);
  }, [id]);
  // Otherwise, the list would lack pages that a colleague has created.
  useReturnToWindow(() => pages.lists.freshen(id));
  useEffect(() => {
    if (!page) return;
    void pages.detail.openPage(page);
    return () => void leavePage();
  }, [page]);

  return (
    <div className={styles.page}>
      <aside className={styles.side}>
        <a className={styles.back} href={linkBack(id, canvas)}>
          <ChevronLeft size={16} strokeWidth={1.6} aria-hidden />
          <span>{place?.board.name ?? t(labelBack(id, canvas))}</span>
        </a>
        <PageList boardId={id} selectedId={page ?? null} canEdit={canEdit} canvas={canvas ?? null} />
      </aside>
      {page ? <PageDetail key={page} pageId={page} boardId={id} canEdit={canEdit} /> : <PageSelectPrompt />}
    </div>
  );
}
