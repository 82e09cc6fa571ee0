import { CalendarDays, ChartGantt } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../shared/ids.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import { Button } from '../../ui/index.ts';
import { SectionHome, SectionNote } from '../SectionHome.tsx';
import { UpcomingList } from '../upcoming/UpcomingList.tsx';
import { useUpcoming } from '../upcoming/useUpcoming.ts';

const MOST_ITEMS = 5;

/** Shows the next events and tasks of a project, with links to its chart and calendar. */
export function PlanningSection({ boardId, canEdit }: { boardId: ProjectId; canEdit: boolean }) {
  const { t } = useTranslation(['project', 'common']);
  const items = useUpcoming(boardId);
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
      {items?.length ? (
        <UpcomingList items={items} most={MOST_ITEMS} />
      ) : (
        <SectionNote>{t(canEdit ? 'planning.empty' : 'planning.nothingSoon')}</SectionNote>
      )}
    </SectionHome>
  );
}
