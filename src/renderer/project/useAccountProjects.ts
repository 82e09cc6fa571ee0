import { FolderOpen } from 'lucide-react';
import { useEffect } from 'react';
import { matchesQuery } from '../../shared/records/matchesQuery.ts';
import { i18n } from '../locales/index.ts';
import { openPage } from '../platform/pages/navigation.ts';
import { addSearchSource, type SearchSource } from '../platform/search/search.ts';
import { onAccountCleanup } from '../platform/session/accountCleanup.ts';
import { folderWithTeam } from './folderNames.ts';
import { projects } from './index.ts';
import { beginProjects, leaveAccount } from './lifetime.ts';
import { useLocalProjectMigration } from './sync/localMigration.ts';
import { followLastOpened, followTabs } from './tabs.ts';

onAccountCleanup(leaveAccount);

/** Loads the account's projects into this window, keeps them up to date, and adds them to the tabs and the search. */
export function useAccountProjects(): void {
  // Start the migration first: it only runs while the main process knows no projects, and the first list adds them.
  useLocalProjectMigration();
  useEffect(() => {
    const ends = [followTabs(), followLastOpened(), addSearchSource(projectSource), beginProjects()];
    return () => {
      for (const end of ends) end();
    };
  }, []);
}

function projectSource(): SearchSource {
  return {
    heading: i18n.t('common:boardList.projects'),
    async search(query) {
      // These texts contain the names of folders that the program creates.
      await i18n.loadNamespaces('tools');
      return projects.store
        .getState()
        .projects.flatMap((folder) => folder.boards.map((board) => ({ ...board, detail: folderWithTeam(folder) })))
        .filter(({ name }) => matchesQuery(name, query))
        .map(({ id, name, detail }) => ({
          id,
          title: name,
          detail,
          icon: FolderOpen,
          open: () => openPage('project', { id }),
        }));
    },
  };
}
