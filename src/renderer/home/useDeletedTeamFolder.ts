import { useEffect, useRef } from 'react';
import type { ProjectRecord } from '../../shared/board/records.ts';
import { i18n } from '../locales/index.ts';
import { openPage } from '../platform/pages/navigation.ts';
import { folderNameOf, folderWithTeam } from '../project/folderNames.ts';
import { addToast } from '../ui/index.ts';

/**
 * Opens the general folder of the team when the shown folder is deleted, because its projects are moved there. In the list of
 * all projects, the next new project would be private.
 */
export function useDeletedTeamFolder(folders: readonly ProjectRecord[], place: string): void {
  const shown = useRef<ProjectRecord | null>(null);
  useEffect(() => {
    const current = folders.find(({ id }) => id === place);
    const deleted = shown.current?.id === place && !current ? shown.current : null;
    shown.current = current ?? null;
    const organizationId = deleted?.organizationId;
    const general = folders.find((other) => other.isDefault && other.organizationId === organizationId);
    if (!deleted || !organizationId || !general) return;
    openPage('home', { in: general.id });
    const names = { name: folderNameOf(deleted), general: folderWithTeam(general) };
    addToast({ message: i18n.t('tools:project.teamFolderDeleted', names) });
  }, [folders, place]);
}
