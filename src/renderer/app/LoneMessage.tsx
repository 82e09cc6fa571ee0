import type { ComponentProps } from 'react';
import { Message } from '../ui/index.ts';
import styles from './LoneMessage.module.css';

/** When a line of text is all that the window can show. */
export function LoneMessage(props: ComponentProps<typeof Message>) {
  return (
    <main className={styles.window}>
      <Message {...props} />
    </main>
  );
}
