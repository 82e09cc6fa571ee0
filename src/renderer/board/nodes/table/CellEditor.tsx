import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { TableCommand } from '../../../../shared/board/table/tableCommands.ts';
import { tableKeyCommand } from '../../../../shared/board/table/tableInput.ts';
import type { TableSelection } from '../../../../shared/board/table/tableModel.ts';
import { WAITING_FIELD } from '../../keyboard/isEditableTarget.ts';
import styles from './TableNode.module.css';

interface CellEditorProps {
  text: string;
  /** The cell is only chosen: the first letter takes the place of its text. */
  isWaiting: boolean;
  /** Another object for every press on the cell. */
  selection: TableSelection;
  onChange: (command: TableCommand) => void;
}

/** There before the first letter, because Hangul is composed only in a field that has the focus already. */
export function CellEditor({ text, isWaiting, selection, onChange }: CellEditorProps) {
  const { t } = useTranslation('canvas');
  const field = useRef<HTMLTextAreaElement>(null);
  const isTyped = useRef(false);
  useEffect(() => {
    field.current?.focus({ preventScroll: true });
  }, []);
  // A further press on the same cell gives the focus to the board.
  useEffect(() => {
    if (selection && document.activeElement?.matches('body, [data-board-canvas]')) {
      field.current?.focus({ preventScroll: true });
    }
  }, [selection]);
  // The field keeps its own text: the board's comes back a moment later, and would end a letter that is being composed.
  const stored = useRef(text);
  stored.current = text;
  useEffect(() => {
    if (field.current && !isTyped.current) {
      field.current.value = isWaiting ? '' : stored.current;
      field.current.select();
    }
    isTyped.current = false;
  }, [isWaiting]);
  const write = (next: string) => {
    isTyped.current = isWaiting;
    if (isWaiting) onChange({ action: 'edit' });
    onChange({ action: 'change-cells', payload: { text: next } });
  };
  return (
    <textarea
      ref={field}
      className={styles.editor}
      rows={1}
      aria-label={t('table.cellText')}
      data-own-pointer={isWaiting ? undefined : true}
      {...{ [WAITING_FIELD]: isWaiting || undefined }}
      onChange={(event) => write(event.currentTarget.value)}
      onKeyDown={(event) => {
        if (isWaiting && !isLetter(event.nativeEvent)) return;
        event.stopPropagation();
        if (isWaiting) return;
        const command = tableKeyCommand(event);
        if (!command) return;
        event.preventDefault();
        if (command.type === 'newline') document.execCommand('insertText', false, '\n');
        else onChange({ action: command.type === 'move' ? command.direction : 'cancel' });
      }}
    />
  );
}

/** An input method says "Process" for every key that it takes. */
function isLetter({ key, isComposing, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  return isComposing || key === 'Process' || ([...key].length === 1 && !ctrlKey && !metaKey && !altKey);
}
