/** The common frame of the dialogs for tasks and events. */
import { Input } from '@mantine/core';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { PLANNING_COLORS } from '../../../shared/pages/planning/planningValues.ts';
import { Button, ColorSwatch, Dialog } from '../../ui/index.ts';
import { DayField } from './DayField.tsx';
import styles from './EntryDialog.module.css';
import { useKeptLayout } from './scheduleLayout.ts';

interface EntryDialogProps {
  title: string;
  onSave: () => void;
  /** Null while the entry is being created. */
  onDelete: (() => void) | null;
  onClose: () => void;
  children: ReactNode;
}

export function EntryDialog({ title, onSave, onDelete, onClose, children }: EntryDialogProps) {
  const { t } = useTranslation(['canvas', 'common']);
  useKeptLayout();
  return (
    <Dialog
      open
      onClose={onClose}
      title={title}
      width={480}
      actions={
        <>
          {onDelete && (
            <span className={styles.delete}>
              <Button variant="quiet" onClick={onDelete}>
                {t('canvas:planning.delete')}
              </Button>
            </span>
          )}
          <Button onClick={onClose}>{t('common:actions.cancel')}</Button>
          <Button variant="primary" onClick={onSave}>
            {t('canvas:planning.save')}
          </Button>
        </>
      }
    >
      {children}
    </Dialog>
  );
}

export function DayInput({
  label,
  value,
  onCommit,
}: {
  label: string;
  value: string;
  onCommit: (day: string) => void;
}) {
  return (
    <Input.Wrapper label={label}>
      <DayField className={styles.day} aria-label={label} value={value} onCommit={onCommit} />
    </Input.Wrapper>
  );
}

const COLOR_NAMES = ['blue', 'green', 'orange', 'red', 'purple', 'teal', 'magenta', 'gray'] as const;

export function ColorChoice({ value, onChange }: { value: string; onChange: (color: string) => void }) {
  const { t } = useTranslation('canvas');
  return (
    <div className={styles.colors} role="radiogroup" aria-label={t('planning.color')}>
      {PLANNING_COLORS.map((color, index) => (
        <ColorSwatch
          key={color}
          color={color}
          label={t(`planning.colors.${COLOR_NAMES[index] ?? 'gray'}`)}
          selected={color === value}
          onClick={() => onChange(color)}
        />
      ))}
    </div>
  );
}
