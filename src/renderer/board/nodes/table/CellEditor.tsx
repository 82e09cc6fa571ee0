import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { TableCommand } from '../../../../shared/board/table/tableCommands.ts';
import { tableKeyCommand } from '../../../../shared/board/table/tableInput.ts';
import styles from './TableNode.module.css';

interface CellEditorProps {
  text: string;
  onChange: (command: TableCommand) => void;
}

export function CellEditor({ text, onChange }: CellEditorProps) {
  const { t } = useTranslation('canvas');
  const field = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    field.current?.focus({ preventScroll: true });
    field.current?.select();
  }, []);
  return (
    <textarea
      ref={field}
      className={styles.editor}
      value={text}
      rows={1}
      aria-label={t('table.cellText')}
      data-own-pointer
      onChange={(event) => onChange({ action: 'change-cells', payload: { text: event.currentTarget.value } })}
      onKeyDown={(event) => {
        event.stopPropagation();
        const command = tableKeyCommand(event);
        if (!command) return;
        event.preventDefault();
        if (command.type === 'newline') document.execCommand('insertText', false, '\n');
        else onChange({ action: command.type === 'move' ? command.direction : 'cancel' });
      }}
    />
  );
}
