import { Plus } from 'lucide-react';
import { useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { SearchBox } from '../../platform/search/SearchBox.tsx';
import { createProject } from '../../project/commands/projectCommands.ts';
import { projects, syncSupabaseProjects } from '../../project/index.ts';
import { kindOf, listProjects, type ProjectItem } from '../../project/projectItems.ts';
import { Button, ListState, type MenuAnchor, Message, PointMenu } from '../../ui/index.ts';
import { OfflineNote } from '../OfflineNote.tsx';
import { useProjectMenu } from '../projectMenu.tsx';
import { UpcomingSection } from '../upcoming/UpcomingSection.tsx';
import styles from './MobileHome.module.css';
import { MobileProjectRow } from './MobileProjectRow.tsx';
import { usePullToRefresh } from './pullToRefresh.tsx';
import { type ListSection, listSections, type SpaceRow } from './spaces.ts';
import { useTapGuard } from './tapGuard.ts';

type ProjectRow = SpaceRow & { item: ProjectItem };

/** Every project that the account can open, one list a space. */
export function MobileHome() {
  const { t, i18n } = useTranslation(['common', 'tools']);
  const { projects: folders, status } = useStore(projects.store);
  const [menu, setMenu] = useState<{ item: ProjectItem; anchor: MenuAnchor } | null>(null);
  const [renaming, setRenaming] = useState<string | null>(null);
  const { groupsFor, dialogs } = useProjectMenu({ rename: setRenaming });
  const guard = useTapGuard();
  const scroller = useRef<HTMLDivElement>(null);
  const pull = usePullToRefresh(scroller, { enabled: status === 'ready', onRefresh: syncSupabaseProjects });
  const sections = useMemo(() => {
    const items = listProjects(folders, { place: { kind: 'all' }, order: 'edited', language: i18n.language });
    return listSections(items.map(rowOf));
  }, [folders, i18n.language]);
  const create = (
    <Button variant="primary" icon={Plus} onClick={guard(() => void createProject(null))}>
      {t('boardList.create')}
    </Button>
  );
  const titleOf = ({ kind, name }: ListSection<ProjectRow>) => {
    if (kind === 'team') return name || t('boardList.ownerTeamNoName');
    return t(kind === 'shared' ? 'boardList.where.shared' : 'boardList.where.own');
  };

  return (
    <div className={styles.home}>
      {pull}
      <div ref={scroller} className={styles.scroller}>
        <div className={styles.search}>
          <SearchBox />
        </div>
        <header className={styles.header}>
          <h1>{t('boardList.projects')}</h1>
          {sections.length > 0 && create}
        </header>
        <OfflineNote />
        {status === 'ready' && <UpcomingSection />}
        <ListState
          status={status}
          failure={t('boardList.failed')}
          onRetry={() => void syncSupabaseProjects()}
          isEmpty={sections.length === 0}
          empty={
            <Message title={t('boardList.emptyAll')} detail={t('boardList.emptyAllDetail')}>
              {create}
            </Message>
          }
        >
          {sections.map((section) => (
            <section key={section.key}>
              {(sections.length > 1 || section.kind !== 'personal') && <h2>{titleOf(section)}</h2>}
              <ul>
                {section.rows.map(({ item }) => (
                  <MobileProjectRow
                    key={item.board.id}
                    item={item}
                    menuIsOpen={menu?.item.board.id === item.board.id}
                    isRenaming={renaming === item.board.id}
                    onMenu={(anchor) => setMenu(anchor && { item, anchor })}
                    onRenamed={() => setRenaming(null)}
                  />
                ))}
              </ul>
            </section>
          ))}
        </ListState>
      </div>
      <PointMenu
        anchor={menu?.anchor ?? null}
        groups={() => (menu ? groupsFor(menu.item) : [])}
        onClose={() => setMenu(null)}
      />
      {dialogs}
    </div>
  );
}

function rowOf(item: ProjectItem): ProjectRow {
  const { organizationId, organizationName } = item.folder;
  const kind = kindOf(item);
  return {
    item,
    // A team's board that one reaches from outside the team is shared like any other.
    kind: kind === 'collab' ? 'shared' : kind,
    organizationId: typeof organizationId === 'string' ? organizationId : null,
    organizationName: typeof organizationName === 'string' ? organizationName : null,
  };
}
