/*
 * Gives a short look at what is coming up in a project and leads to the full planning page. The
 * items come from useUpcoming, ListState chooses between loading, failure, empty and list, and the
 * two buttons open the same page with a different view.
 */
import { CalendarDays, ChartGantt } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../shared/ids.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import { Button, ListState, SkeletonRows } from '../../ui/index.ts';
import { SectionHome, SectionNote } from '../SectionHome.tsx';
import { UpcomingList } from '../upcoming/UpcomingList.tsx';
import { useUpcoming } from '../upcoming/useUpcoming.ts';

/**
 * Limits what UpcomingList shows, not what is loaded: whether the section counts as empty is
 * decided on all items.
 */
const MOST_ITEMS = 5;

/** Shows the next events and tasks of a project, with links to its chart and calendar. */
export function PlanningSection({ boardId, canEdit }: { boardId: ProjectId; canEdit: boolean }) {
  const { t } = useTranslation(['project', 'common']);
  const { status, items, retry } = useUpcoming(boardId);
  // Both buttons are there for readers too, as they only navigate. canEdit changes nothing but the
  // text of an empty list.
  return (
    <SectionHome
      title={t('common:pages.planning')}
      action={
        <>
          <Button icon={ChartGantt} onClick={() => openPage('planning', { id: boardId, view: 'gantt' })}>
            {t('planning.gantt')}
          </Button>
          <Button icon={CalendarDays} onClick={() => openPage('planning', { id: boardId, view: 'calendar' })}>
            {t('planning.calendar')}
          </Button>
        </>
      }
    >
      <ListState
        status={status}
        onRetry={() => void retry()}
        skeleton={<SkeletonRows count={1} />}
        isEmpty={items.length === 0}
        empty={<SectionNote>{t(canEdit ? 'planning.empty' : 'planning.nothingSoon')}</SectionNote>}
      >
        <UpcomingList items={items} most={MOST_ITEMS} />
      </ListState>
    </SectionHome>
  );
}
