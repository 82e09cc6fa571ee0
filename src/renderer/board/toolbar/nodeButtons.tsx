/** Buttons of the selection toolbar. Their tooltips open above it, so that they don't cover the selection. */
import { useTranslation } from 'react-i18next';
import { nodeKindOf } from '../../../shared/board/nodes/nodeKinds.ts';
import { Button, IconButton, type IconButtonProps } from '../../ui/index.ts';
import { useCanvas } from '../canvas/CanvasContext.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { openNode } from '../nodes/openNode.ts';
import styles from './ActionButtons.module.css';

export function NodeIconButton(props: IconButtonProps) {
  return <IconButton tipSide="top" {...props} />;
}

export function NodeDangerButton(props: Omit<IconButtonProps, 'className'>) {
  return <NodeIconButton {...props} className={styles.danger} />;
}

/**
 * Opens the document behind a card, such as a page or a sheet. The button is needed because nothing on a card shows
 * that a double click opens it.
 */
export function OpenButton({ item }: { item: SceneItem }) {
  const { t } = useTranslation('canvas');
  const canvas = useCanvas();
  const { open, canOpen } = canvas.features.viewOf(item.node);
  if (!nodeKindOf(item.node.type)?.documentIdField || !open || canOpen?.(item.node) === false) return null;
  return (
    <Button variant="quiet" onClick={() => openNode(canvas, item)}>
      {t('actions.open')}
    </Button>
  );
}
