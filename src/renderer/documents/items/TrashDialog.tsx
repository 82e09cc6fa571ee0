import { RotateCcw } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { TrashedItem } from '../../../shared/channels/itemTrash.ts';
import { useLoaded } from '../../platform/useLoaded.ts';
import { Dialog, IconButton, ListState, Message } from '../../ui/index.ts';
import styles from './TrashDialog.module.css';

const DAY_MS = 24 * 60 * 60 * 1_000;

export interface TrashDialogProps {
  texts: { title: string; empty: string; failed: string };
  titleOf: (item: TrashedItem) => string;
  list: () => Promise<readonly TrashedItem[]>;
  restore: (item: TrashedItem) => Promise<void>;
  onClose: () => void;
}

/** The deleted items of a project that can still be restored. */
export function TrashDialog({ texts, titleOf, list, restore, onClose }: TrashDialogProps) {
  const { t } = useTranslation('pages');
  const [loaded, reload] = useLoaded(list);
  const items = loaded.status === 'ready' ? loaded.value : [];
  return (
    <Dialog open onClose={onClose} title={texts.title}>
      <ListState
        status={loaded.status}
        failure={texts.failed}
        onRetry={() => void reload()}
        isEmpty={items.length === 0}
        empty={<Message title={texts.empty} />}
      >
        <ul className={styles.items}>
          {items.map((item) => (
            <li key={item.id}>
              <span>{titleOf(item)}</span>
              <small>{t('trash.left', { count: daysLeft(item) })}</small>
              <IconButton
                icon={RotateCcw}
                size="sm"
                label={t('trash.restore')}
                onClick={() => void restore(item).then(reload)}
              />
            </li>
          ))}
        </ul>
      </ListState>
    </Dialog>
  );
}

function daysLeft({ restoreUntil }: TrashedItem): number {
  return restoreUntil ? Math.max(0, Math.ceil((Date.parse(restoreUntil) - Date.now()) / DAY_MS)) : 0;
}
