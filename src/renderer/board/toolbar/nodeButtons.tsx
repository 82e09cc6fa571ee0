/** The buttons of the bar above a selection. Their tips stand above it, where they hide nothing of what is chosen. */
import { IconButton, type IconButtonProps } from '../../ui/index.ts';
import styles from './ActionButtons.module.css';

export function NodeIconButton(props: IconButtonProps) {
  return <IconButton tipSide="top" {...props} />;
}

export function NodeDangerButton(props: Omit<IconButtonProps, 'className'>) {
  return <NodeIconButton {...props} className={styles.danger} />;
}
