/** Lets the search field of the top bar find projects and folders. */

import { Folder, FolderOpen } from 'lucide-react';
import { matchesQuery } from '../../shared/records/matchesQuery.ts';
import { i18n } from '../locales/index.ts';
import { openPage } from '../platform/pages/navigation.ts';
import type { SearchSource } from '../platform/search/search.ts';
import { folderNameOf, folderWithTeam, teamNameOf } from './folderNames.ts';
import { projects } from './index.ts';

export function projectSource(): SearchSource {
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

export function folderSource(): SearchSource {
  return {
    heading: i18n.t('common:search.folders'),
    async search(query) {
      await i18n.loadNamespaces('tools');
      return projects.store
        .getState()
        .projects.map((folder) => ({ folder, title: folderNameOf(folder) }))
        .filter(({ title }) => matchesQuery(title, query))
        .map(({ folder, title }) => ({
          id: folder.id,
          title,
          ...(folder.organizationId && { detail: teamNameOf(folder) }),
          icon: Folder,
          open: () => openPage('home', { in: folder.id }),
        }));
    },
  };
}
