import { useEffect } from 'react';
import { addSearchSource } from '../platform/search/search.ts';
import { onAccountCleanup } from '../platform/session/accountCleanup.ts';
import { beginProjects, leaveAccount } from './lifetime.ts';
import { folderSource, projectSource } from './searchSources.ts';
import { useLocalProjectMigration } from './sync/localMigration.ts';
import { followLastOpened, followTabs } from './tabs.ts';

onAccountCleanup(leaveAccount);

/** Loads the account's projects into this window, keeps them up to date, and adds them to the tabs and the search. */
export function useAccountProjects(): void {
  // Start the migration first: it only runs while the main process knows no projects, and the first list adds them.
  useLocalProjectMigration();
  useEffect(() => {
    const ends = [
      followTabs(),
      followLastOpened(),
      addSearchSource(projectSource),
      addSearchSource(folderSource),
      beginProjects(),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, []);
}
