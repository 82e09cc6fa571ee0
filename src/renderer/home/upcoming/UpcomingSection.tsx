import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { projects } from '../../project/index.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { SectionHome } from '../SectionHome.tsx';
import { UpcomingList } from './UpcomingList.tsx';
import { useUpcoming } from './useUpcoming.ts';
import { WeekStrip } from './WeekStrip.tsx';

const MOST_ITEMS = 8;

/** Shows the events and tasks of all projects in the next two weeks. Renders nothing if there are none. */
export function UpcomingSection() {
  const { t } = useTranslation();
  const folders = useStore(projects.store, (state) => state.projects);
  const { items } = useUpcoming();
  if (!items.length) return null;
  return (
    <SectionHome title={t('home.upcoming')}>
      <WeekStrip items={items} />
      <UpcomingList
        items={items}
        most={MOST_ITEMS}
        nameOfProject={(boardId) => findBoard(folders, boardId)?.board.name}
      />
    </SectionHome>
  );
}
