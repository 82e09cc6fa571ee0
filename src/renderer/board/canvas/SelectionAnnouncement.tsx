import { useTranslation } from 'react-i18next';
import { shownNodeTitle } from '../nodes/nodeDisplayTitle.ts';
import { useCanvasState } from './CanvasContext.ts';
import styles from './SelectionAnnouncement.module.css';

/** Announces the selection to screen readers. */
export function SelectionAnnouncement() {
  const { t } = useTranslation('canvas');
  const { scene, selection } = useCanvasState((state) => state);
  const count = selection.nodes.size + selection.edges.size + selection.strokes.size;
  const [only] = selection.nodes;
  const item = only ? scene.byId.get(only) : undefined;
  const words =
    count === 1 && item ? t('selected.one', { name: shownNodeTitle(item.node) }) : t('selected.many', { count });
  return (
    <output className={styles.announcement} aria-live="polite">
      {count ? words : ''}
    </output>
  );
}
