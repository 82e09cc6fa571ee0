import { useTranslation } from 'react-i18next';
import type { BoardKind } from '../project/projectItems.ts';
import styles from './BoardKindBadge.module.css';

/** Shows the origin of a project. The account's own projects have no badge. */
export function BoardKindBadge({ kind }: { kind: BoardKind }) {
  const { t } = useTranslation();
  if (kind === 'own') return null;
  return (
    <span className={styles.badge} data-badge={kind}>
      {t(`boardList.badge.${kind}`)}
    </span>
  );
}
