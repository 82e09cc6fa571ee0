import type { ComponentProps } from 'react';
import { Message } from '../ui/index.ts';
import styles from './LoneMessage.module.css';

/** Fills a window that has only a message to show. */
export function LoneMessage(props: ComponentProps<typeof Message>) {
  return (
    <main className={styles.window}>
      <Message {...props} />
    </main>
  );
}
