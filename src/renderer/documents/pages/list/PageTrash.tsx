/*
 * Shows a button that opens the trash of one project's pages. The dialog itself knows nothing
 * about pages: its texts, its listing and its restore command are passed in from here.
 */
import { Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../../shared/ids.ts';
import { TrashDialog } from '../../items/TrashDialog.tsx';
import { restorePage, titleOf } from '../pageCommands.ts';
import { pages } from '../state/index.ts';
import styles from './PageList.module.css';

export function PageTrash({ boardId }: { boardId: ProjectId }) {
  const { t } = useTranslation('pages');
  // The dialog is mounted only while this is true, so closing it discards its state and the next
  // opening starts afresh.
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <button type="button" className={styles.trash} onClick={() => setOpen(true)}>
        <Trash2 size={16} strokeWidth={1.6} aria-hidden />
        {t('trash.title')}
      </button>
      {isOpen && (
        <TrashDialog
          texts={{ title: t('trash.title'), empty: t('trash.empty'), failed: t('trash.failed') }}
          titleOf={titleOf}
          list={() => pages.lists.listTrash(boardId)}
          restore={restorePage}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  );
}
