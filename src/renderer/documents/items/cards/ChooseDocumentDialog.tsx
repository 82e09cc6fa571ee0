import type { ReactNode } from 'react';
import { Dialog, ListState, Message } from '../../../ui/index.ts';
import styles from './ChooseDocumentDialog.module.css';

export interface ChooseDocumentDialogProps<Row extends { id: string }> {
  title: string;
  rows: readonly Row[];
  status: 'loading' | 'failed' | 'ready';
  texts: { failed: string; empty: string };
  onRetry: () => void;
  /** How a row is shown. */
  children: (row: Row) => ReactNode;
  /** For documents that don't exist yet. */
  actions: ReactNode;
  onChoose: (row: Row) => void;
  onClose: () => void;
}

/** Asks which document of the project gets a card. */
export function ChooseDocumentDialog<Row extends { id: string }>(props: ChooseDocumentDialogProps<Row>) {
  const { rows, status, texts, onChoose } = props;
  return (
    <Dialog open onClose={props.onClose} title={props.title} actions={props.actions}>
      <ListState
        status={status}
        failure={texts.failed}
        onRetry={props.onRetry}
        isEmpty={rows.length === 0}
        empty={<Message title={texts.empty} />}
      >
        <ul className={styles.choices}>
          {rows.map((row) => (
            <li key={row.id}>
              <button type="button" onClick={() => onChoose(row)}>
                {props.children(row)}
              </button>
            </li>
          ))}
        </ul>
      </ListState>
    </Dialog>
  );
}
