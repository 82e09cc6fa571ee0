import { CircleArrowRight } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { PLANNING_TRADES } from '../../../../shared/pages/planning/planningValues.ts';
import { ActionMenu, Button } from '../../../ui/index.ts';
import styles from './GanttPage.module.css';

export type Trade = (typeof PLANNING_TRADES)[number];

interface QuickAddProps {
  text: string;
  onType: (text: string) => void;
  onAdd: (names: readonly string[], trade?: Trade) => void;
  /** Whether the field has the focus when it appears. */
  hasFocus: boolean;
  onFocus: (hasFocus: boolean) => void;
}

/** Adds a typed task, a pasted list with a task on each line, or one of the common trades. */
export function QuickAdd({ text, onType, onAdd, hasFocus, onFocus }: QuickAddProps) {
  const { t } = useTranslation('canvas');
  return (
    <div className={styles.quickAdd} data-composer>
      <input
        aria-label={t('planning.quickAdd')}
        placeholder={t('planning.quickAdd')}
        data-unchanged={text === '' || undefined}
        value={text}
        // biome-ignore lint/a11y/noAutofocus: the user is adding tasks
        autoFocus={hasFocus}
        onFocus={() => onFocus(true)}
        onBlur={() => onFocus(false)}
        onChange={({ currentTarget }) => onType(currentTarget.value)}
        onPaste={(event) => {
          const lines = event.clipboardData.getData('text/plain').split('\n');
          const names = lines.map((line) => line.replace(/\s+/g, ' ').trim()).filter(Boolean);
          if (names.length < 2) return;
          event.preventDefault();
          onAdd(names);
        }}
        onKeyDown={(event) => {
          event.stopPropagation();
          if (event.key !== 'Enter' || event.nativeEvent.isComposing || !text.trim()) return;
          onAdd([text.trim()]);
          onType('');
        }}
      />
      <ActionMenu
        align="start"
        groups={() => [
          {
            entries: PLANNING_TRADES.map((trade) => ({
              label: t(`planning.trades.${trade}`),
              run: () => onAdd([t(`planning.trades.${trade}`)], trade),
            })),
          },
        ]}
      >
        <Button size="sm" icon={CircleArrowRight}>
          {t('planning.addTrade')}
        </Button>
      </ActionMenu>
    </div>
  );
}
