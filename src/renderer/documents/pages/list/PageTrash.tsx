import { RotateCcw, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TrashedItem } from '../../../../shared/channels/itemTrash.ts';
import { useLoaded } from '../../../platform/useLoaded.ts';
import { Dialog, IconButton, ListState, Message } from '../../../ui/index.ts';
import { restorePage, titleOf } from '../pageCommands.ts';
import { pages } from '../state/index.ts';
import styles from './PageList.module.css';

const DAY_MS = 24 * 60 * 60 * 1_000;

export function PageTrash({ boardId }: { boardId: string }) {
  const { t } = useTranslation('pages');
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <button type="button" className={styles.trash} onClick={() => setOpen(true)}>
        <Trash2 size={16} strokeWidth={1.6} aria-hidden />
        {t('trash.title')}
      </button>
      <Dialog open={isOpen} onClose={() => setOpen(false)} title={t('trash.title')}>
        {isOpen && <TrashedPages boardId={boardId} />}
      </Dialog>
    </>
  );
}

function TrashedPages({ boardId }: { boardId: string }) {
  const { t } = useTranslation('pages');
  const [loaded, reload] = useLoaded(() => pages.lists.listTrash(boardId));
  const items = loaded.status === 'ready' ? loaded.value : [];
  return (
    <ListState
      status={loaded.status}
      failure={t('trash.failed')}
      onRetry={() => void reload()}
      isEmpty={items.length === 0}
      empty={<Message title={t('trash.empty')} />}
    >
      <ul className={styles.list}>
        {items.map((item) => (
          <li key={item.id} className={styles.trashed}>
            <span className={styles.name}>{titleOf(item)}</span>
            <small>{t('trash.left', { count: daysLeft(item) })}</small>
            <IconButton
              icon={RotateCcw}
              size="sm"
              label={t('trash.restore')}
              onClick={() => void restorePage(item).then(reload)}
            />
          </li>
        ))}
      </ul>
    </ListState>
  );
}

function daysLeft({ restoreUntil }: TrashedItem): number {
  return restoreUntil ? Math.max(0, Math.ceil((Date.parse(restoreUntil) - Date.now()) / DAY_MS)) : 0;
}
