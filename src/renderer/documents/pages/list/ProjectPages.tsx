/*
 * Lists the pages of a project as links, with a button for creating one if the user can edit. The
 * rows come from the shared page store, and an effect asks the page lists to freshen the project's
 * entry there. The section renders again when that entry changes.
 */
import { FileText, Plus } from 'lucide-react';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { pageLink } from '../../../app/pages/navigation.ts';
import { timeAgo } from '../../../home/timeAgo.ts';
import { Button } from '../../../ui/index.ts';
import { createPage, titleOf } from '../pageCommands.ts';
import { pages } from '../state/index.ts';
import styles from './ProjectPages.module.css';

/** The pages of a project, beside its boards. */
export function ProjectPages({ boardId, canEdit }: { boardId: string; canEdit: boolean }) {
  const { t, i18n } = useTranslation('pages');
  // Undefined as long as the store has no entry for this project, which is not the same as an
  // empty list.
  const list = useStore(pages.store, ({ pagesByBoard }) => pagesByBoard[boardId]);
  useEffect(() => pages.lists.freshen(boardId), [boardId]);
  // Without an entry, nothing is shown, so the text for an empty list does not appear too early.
  // An empty list is hidden from users who cannot edit, as they have no button to fill it.
  if (!list || (list.length === 0 && !canEdit)) return null;
  return (
    <section className={styles.section} aria-label={t('listLabel')}>
      <header>
        <h2>{t('title')}</h2>
        {canEdit && (
          <Button size="sm" icon={Plus} onClick={() => void createPage(boardId)}>
            {t('create')}
          </Button>
        )}
      </header>
      {list.length === 0 ? (
        <p className={styles.empty}>{t('emptyDetail')}</p>
      ) : (
        <ul className={styles.list}>
          {list.map((page) => (
            <li key={page.id}>
              <a href={pageLink('pages', { id: boardId, page: page.id })} draggable={false}>
                <span className={styles.icon}>{page.icon ?? <FileText size={18} strokeWidth={1.6} aria-hidden />}</span>
                <span className={styles.name} title={titleOf(page)}>
                  {titleOf(page)}
                </span>
                <small>{page.updatedAt && timeAgo(Date.parse(page.updatedAt), i18n.language)}</small>
              </a>
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}
