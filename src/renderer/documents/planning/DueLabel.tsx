import type { ReactNode } from 'react';
import { daysBetween } from '../../../shared/pages/planning/planningDates.ts';
import type { Translate } from '../../locales/index.ts';
import type { ItemState, ItemSummary } from './planningItems.ts';

/** Returns how many days are left until an item, or how late it is. Returns null for past items. */
export function dueLabel(
  { late, startKey, lastKey }: ItemSummary,
  state: ItemState,
  today: string,
  t: Translate,
): ReactNode {
  if (state === 'late') return <span className="mp-late">{t('common:mobile.planning.lateDays', { count: late })}</span>;
  if (state === 'now') {
    const count = daysBetween(today, lastKey);
    return count > 0 ? t('common:mobile.planning.daysLeft', { count }) : t('common:mobile.planning.dueToday');
  }
  if (state === 'over') return null;
  return t('common:mobile.planning.inDays', { count: daysBetween(today, startKey) });
}
