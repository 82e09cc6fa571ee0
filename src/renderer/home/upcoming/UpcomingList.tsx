import { type CSSProperties, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../shared/ids.ts';
import { dateKeyOf } from '../../../shared/records/dateKeys.ts';
import { dueLabel } from '../../documents/planning/DueLabel.tsx';
import { formatDay, formatDayRange } from '../../documents/planning/dayLabels.ts';
import { textOf } from '../../locales/index.ts';
import { pageLink } from '../../platform/pages/navigation.ts';
import { Button } from '../../ui/index.ts';
import styles from './UpcomingList.module.css';
import type { UpcomingItem } from './upcomingItems.ts';

interface UpcomingListProps {
  items: readonly UpcomingItem[];
  /** The number of items that are shown at first. */
  most: number;
  /** Pass it if the list contains several projects, to show their names. */
  nameOfProject?: (boardId: ProjectId) => string | undefined;
}

export function UpcomingList({ items, most, nameOfProject }: UpcomingListProps) {
  const { t, i18n } = useTranslation();
  const [isExpanded, setExpanded] = useState(false);
  const today = dateKeyOf(new Date());
  return (
    <>
      <ul className={styles.list}>
        {items.slice(0, isExpanded ? undefined : most).map((item) => {
          const { kind, id, boardId, title, color, isMilestone, startKey, lastKey, time, state } = item;
          const isOneDay = startKey === lastKey;
          const view: Record<string, string> =
            kind === 'event' ? { view: 'calendar', event: id } : { view: 'gantt', task: id };
          return (
            <li key={`${boardId} ${id}`} data-state={state}>
              <a href={pageLink('planning', { id: boardId, ...view })}>
                <i data-milestone={isMilestone || undefined} style={{ '--entry': color } as CSSProperties} />
                <time dateTime={startKey}>
                  {isOneDay ? formatDay(startKey, i18n.language) : formatDayRange(startKey, lastKey, i18n.language)}{' '}
                  {time}
                </time>
                <span title={title}>{title}</span>
                <small>{nameOfProject?.(boardId)}</small>
                <em>{dueLabel(item, state, today, textOf)}</em>
              </a>
            </li>
          );
        })}
      </ul>
      {/* Overdue tasks come first, so a list that just ends could hide all entries of today. */}
      {items.length > most && !isExpanded && (
        <Button variant="quiet" fullWidth onClick={() => setExpanded(true)}>
          {t('home.upcomingAll', { count: items.length })}
        </Button>
      )}
    </>
  );
}
