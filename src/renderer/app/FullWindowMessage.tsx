import type { ComponentProps } from 'react';
import { Message } from '../ui/index.ts';
import styles from './FullWindowMessage.module.css';

/** Fills a window that has only a message to show. */
export function FullWindowMessage(props: ComponentProps<typeof Message>) {
  return (
    <main className={styles.window}>
      <Message {...props} />
    </main>
  );
}
