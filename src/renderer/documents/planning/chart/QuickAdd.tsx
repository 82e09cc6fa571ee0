import { CircleArrowRight } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { PLANNING_TRADES } from '../../../../shared/pages/planning/planningValues.ts';
import { ActionMenu, Button } from '../../../ui/index.ts';
import styles from './GanttPage.module.css';
import { MAX_NAME_LENGTH, type QuickTask, readTasks } from './readTasks.ts';

export type Trade = (typeof PLANNING_TRADES)[number];

interface QuickAddProps {
  text: string;
  onType: (text: string) => void;
  onAdd: (tasks: readonly QuickTask[], trade?: Trade) => void;
  /** The persons and companies that already have tasks. Pasted rows can name them without a heading. */
  assignees: ReadonlySet<string>;
  /** Typed dates without a year are the next such days after this one. */
  searchStart: string;
  hint: string | undefined;
  /** Whether the field has the focus when it appears. */
  hasFocus: boolean;
  onFocus: (hasFocus: boolean) => void;
}

/** Adds typed tasks, which can contain dates and persons, a pasted list of tasks, or one of the common trades. */
export function QuickAdd({ text, onType, onAdd, assignees, searchStart, hint, hasFocus, onFocus }: QuickAddProps) {
  const { t } = useTranslation('canvas');
  return (
    <div className={styles.quickAdd}>
      <input
        aria-label={t('planning.quickAdd')}
        placeholder={t('planning.quickAdd')}
        data-unchanged={text === '' || undefined}
        value={text}
        maxLength={MAX_NAME_LENGTH}
        // biome-ignore lint/a11y/noAutofocus: the user is adding tasks
        autoFocus={hasFocus}
        onFocus={() => onFocus(true)}
        onBlur={() => onFocus(false)}
        onChange={({ currentTarget }) => onType(currentTarget.value)}
        onPaste={(event) => {
          const { selectionStart, selectionEnd } = event.currentTarget;
          const pasted = event.clipboardData.getData('text/plain');
          const joined = text.slice(0, selectionStart ?? 0) + pasted + text.slice(selectionEnd ?? 0);
          const tasks = readTasks(joined, assignees, searchStart);
          // The browser would join the lines of a list, or a name and its dates, to a single name.
          const isList =
            pasted.trim().includes('\n') || tasks.some(({ start, days, assignee }) => start || days || assignee);
          if (tasks.length === 0 || !isList) return;
          event.preventDefault();
          onAdd(tasks);
          onType('');
        }}
        onKeyDown={(event) => {
          event.stopPropagation();
          if (event.key !== 'Enter' || event.nativeEvent.isComposing || !text.trim()) return;
          const tasks = readTasks(text, assignees, searchStart);
          // A name such as "Total" would be left out of a pasted list.
          onAdd(tasks.length > 0 ? tasks : [{ name: text.trim() }]);
          onType('');
        }}
      />
      <ActionMenu
        align="start"
        groups={() => [
          {
            entries: PLANNING_TRADES.map((trade) => ({
              label: t(`planning.trades.${trade}`),
              run: () => onAdd([{ name: t(`planning.trades.${trade}`) }], trade),
            })),
          },
        ]}
      >
        <Button size="sm" icon={CircleArrowRight}>
          {t('planning.addTrade')}
        </Button>
      </ActionMenu>
      {hint && <p>{hint}</p>}
    </div>
  );
}
