import { useTranslation } from 'react-i18next';
import styles from './Opening.module.css';
import { Progress } from './Progress.tsx';

/**
 * Fills the page while an editor opens, so that nobody takes it for an empty board or sheet. The progress only appears if
 * that takes a while.
 */
export function Opening({ isBoard = false }: { isBoard?: boolean }) {
  const { t } = useTranslation();
  return (
    <div className={styles.opening} role="status" data-board={isBoard || undefined}>
      <div className={styles.progress}>
        <Progress label={t('list.opening')} percent={null} />
      </div>
    </div>
  );
}
