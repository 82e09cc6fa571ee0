/*
 * Lists the projects from the main process and opens the one that is clicked. The catalog is read
 * once on mounting and again on a retry, while the search filters the rows already loaded without
 * another request. `onChosen` is called after the main process has confirmed the opening, so the
 * list stays in place after a failure.
 */
import { FolderOpen } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProjectCatalogRow } from '../../../shared/channels/library.ts';
import { matchesQuery } from '../../../shared/records/matchesQuery.ts';
import { invokeMain } from '../../bridge/index.ts';
import { addToast, ListState, Message } from '../../ui/index.ts';
import { timeAgo } from '../../ui/timeAgo.ts';
import page from './ItemsPage.module.css';
import styles from './ProjectChoice.module.css';

interface ProjectChoiceProps {
  title: string;
  search: string;
  onChosen: () => void;
}

/** Opens another project in the main window, so that items can be added to its board. */
export function ProjectChoice({ title, search, onChosen }: ProjectChoiceProps) {
  const { t, i18n } = useTranslation('library');
  // One state for three cases: a string is the status itself, and an array means that the rows are
  // ready.
  const [rows, setRows] = useState<readonly ProjectCatalogRow[] | 'loading' | 'failed'>('loading');
  const read = useCallback(async () => {
    setRows('loading');
    // A rejected call becomes an unsuccessful answer, so both kinds of failure lead to the same
    // message with a retry.
    const answer = await invokeMain('library:project-catalog').catch(() => ({ success: false as const }));
    setRows(answer.success ? answer.rows : 'failed');
  }, []);
  // `void` hides the promise from React, which expects an effect to return a cleanup function or
  // nothing.
  useEffect(() => void read(), [read]);

  // A row's `id` is sent as `boardId`, next to its `projectId`.
  async function open({ projectId: folderId, id: boardId, kind }: ProjectCatalogRow): Promise<void> {
    const answer = await invokeMain('library:open-project', { projectId: folderId, boardId, kind }).catch(() => null);
    if (answer?.success) onChosen();
    else addToast({ type: 'error', message: t('changeFailed') });
  }

  // While the rows are loading or have failed, this is empty, but the status passed to `ListState`
  // tells these cases apart from a search without matches.
  const found = typeof rows === 'string' ? [] : rows.filter(({ name }) => matchesQuery(name, search));
  return (
    <div className={page.scroller}>
      <header className={page.header}>
        <h2>{title}</h2>
      </header>
      <p className={styles.detail}>{t('projectsDetail')}</p>
      <ListState
        status={typeof rows === 'string' ? rows : 'ready'}
        failure={t('projectsFailed')}
        onRetry={() => void read()}
        isEmpty={found.length === 0}
        empty={
          search ? (
            <Message icon={FolderOpen} title={t('nothingFound')} />
          ) : (
            <Message icon={FolderOpen} title={t('noProjects')} detail={t('noProjectsDetail')} />
          )
        }
      >
        <ul className={styles.projects}>
          {found.map((row) => (
            <li key={row.id}>
              <button type="button" onClick={() => void open(row)}>
                <FolderOpen size={16} strokeWidth={1.6} aria-hidden />
                <span className={styles.name} title={row.name}>
                  {row.name}
                </span>
                <span className={styles.folder}>{row.folderName}</span>
                <span className={styles.time}>{timeAgo(row.editedAt, i18n.language)}</span>
              </button>
            </li>
          ))}
        </ul>
      </ListState>
    </div>
  );
}
