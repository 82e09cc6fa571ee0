import { RotateCcw } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useLoaded } from '../../platform/useLoaded.ts';
import { Dialog, IconButton, ListState, Message } from '../../ui/index.ts';
import styles from './TrashDialog.module.css';

const DAY_MS = 24 * 60 * 60 * 1_000;

export interface Restorable {
  id: string;
  /** Absent if the item is kept as long as its document. */
  restoreUntil?: string | null;
  previewDataUrl?: string | null;
}

export interface TrashDialogProps<Item extends Restorable> {
  texts: { title: string; empty: string; failed: string; hint?: string };
  titleOf: (item: Item) => string;
  list: () => Promise<readonly Item[]>;
  restore: (item: Item) => Promise<unknown>;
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
      {texts.hint && <p className={styles.hint}>{texts.hint}</p>}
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
              {item.previewDataUrl && <img src={item.previewDataUrl} alt="" />}
              <span>{titleOf(item)}</span>
              {item.restoreUntil && <small>{t('trash.left', { count: daysUntil(item.restoreUntil) })}</small>}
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

function daysUntil(time: string): number {
  return Math.max(0, Math.ceil((Date.parse(time) - Date.now()) / DAY_MS));
}
