import { RotateCcw } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useLoaded } from '../../platform/useLoaded.ts';
import { Dialog, IconButton, ListState, Message } from '../../ui/index.ts';
import styles from './TrashDialog.module.css';

const DAY_MS = 24 * 60 * 60 * 1_000;

export interface Restorable {
  id: string;
  restoreUntil: string | null;
}

export interface TrashDialogProps<Item extends Restorable> {
  texts: { title: string; empty: string; failed: string };
  titleOf: (item: Item) => string;
  list: () => Promise<readonly Item[]>;
  restore: (item: Item) => Promise<void>;
  onClose: () => void;
}

/** Lists the deleted items of a project that can still be restored. */
export function TrashDialog<Item extends Restorable>(props: TrashDialogProps<Item>) {
  const { texts, titleOf, list, restore, onClose } = props;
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

function daysLeft({ restoreUntil }: Restorable): number {
  return restoreUntil ? Math.max(0, Math.ceil((Date.parse(restoreUntil) - Date.now()) / DAY_MS)) : 0;
}
