import type { CSSProperties } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../shared/ids.ts';
import { dateKeyOf } from '../../../shared/records/dateKeys.ts';
import { dueLabel } from '../../documents/planning/DueLabel.tsx';
import { formatDay, formatDayRange } from '../../documents/planning/dayLabels.ts';
import { textOf } from '../../locales/index.ts';
import { pageLink } from '../../platform/pages/navigation.ts';
import styles from './UpcomingList.module.css';
import type { UpcomingItem } from './upcomingItems.ts';

interface UpcomingListProps {
  items: readonly UpcomingItem[];
  /** Pass it if the list contains several projects, to show their names. */
  nameOfProject?: (boardId: ProjectId) => string | undefined;
}

export function UpcomingList({ items, nameOfProject }: UpcomingListProps) {
  const { i18n } = useTranslation();
  const today = dateKeyOf(new Date());
  return (
    <ul className={styles.list}>
      {items.map((item) => {
        const { kind, id, boardId, title, color, isMilestone, startKey, lastKey, state } = item;
        const isOneDay = startKey === lastKey;
        const view: Record<string, string> =
          kind === 'event' ? { view: 'calendar', event: id } : { view: 'gantt', task: id };
        return (
          <li key={`${boardId} ${id}`} data-state={state}>
            <a href={pageLink('planning', { id: boardId, ...view })}>
              <i data-milestone={isMilestone || undefined} style={{ '--entry': color } as CSSProperties} />
              <time dateTime={startKey}>
                {isOneDay ? formatDay(startKey, i18n.language) : formatDayRange(startKey, lastKey, i18n.language)}
              </time>
              <span title={title}>{title}</span>
              <small>{nameOfProject?.(boardId)}</small>
              <em>{dueLabel(item, state, today, textOf)}</em>
            </a>
          </li>
        );
      })}
    </ul>
  );
}
