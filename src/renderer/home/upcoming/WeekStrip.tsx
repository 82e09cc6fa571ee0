import { useTranslation } from 'react-i18next';
import { weekStrip } from '../mobile/planningDays.ts';
import { countByDay, type UpcomingItem } from './upcomingItems.ts';
import styles from './WeekStrip.module.css';

/** Shows the current week and marks the days that have events or tasks. */
export function WeekStrip({ items }: { items: readonly UpcomingItem[] }) {
  const { t, i18n } = useTranslation();
  const weekday = new Intl.DateTimeFormat(i18n.language, { weekday: 'short', timeZone: 'UTC' });
  const days = weekStrip(new Map()).map(({ key }) => key);
  return (
    <ol className={styles.week}>
      {weekStrip(countByDay(items, days)).map(({ key, day, today, past, weekend, count }) => (
        <li
          key={key}
          aria-current={today ? 'date' : undefined}
          data-past={past || undefined}
          data-weekend={weekend || undefined}
          aria-label={`${key} ${t('home.upcomingCount', { count })}`}
        >
          <small>{weekday.format(new Date(key))}</small>
          <b>{day}</b>
          <i>{'•'.repeat(Math.min(3, count))}</i>
        </li>
      ))}
    </ol>
  );
}
