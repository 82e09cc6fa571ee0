/** With which tabs a start begins. The projects always come from the server; the tabs may be this computer's. */
import type { ProjectRecord } from '../../../shared/board/records.ts';
import { findBoard } from '../state/projectsState.ts';
import { type OpenTab, pickFirstBoardSession, type TabSession } from '../state/tabSession.ts';

type Projects = readonly ProjectRecord[];

export interface ResolvedSession {
  currentProjectId: string | null;
  currentBoardId: string | null;
  openTabs: readonly OpenTab[];
}

export interface BootSessionChoice {
  source: 'remote';
  sessionSource?: 'local' | 'remote';
  projects: Projects;
  session: ResolvedSession;
}

export function chooseBootSession({
  remoteProjects,
  localProjects,
  preferredSession,
}: {
  remoteProjects: Projects;
  localProjects: Projects;
  preferredSession: TabSession | null;
}): BootSessionChoice {
  const session = buildRemoteSession(remoteProjects, preferredSession);
  const choice = { source: 'remote', projects: remoteProjects, session } as const;
  if (!preferredSession) return choice;
  const local = buildRemoteSession(localProjects, preferredSession);
  const [localScore, remoteScore] = [scoreOf(local), scoreOf(session)];
  // On equal terms the server's list decides: a tab must not lead to a row that has gone.
  return localProjects.length > 0 && localScore > remoteScore
    ? { ...choice, sessionSource: 'local', session: local }
    : { ...choice, sessionSource: 'remote' };
}

/** The tabs whose rows are listed, each under the folder that lists it now. */
export function buildRemoteSession(projects: Projects, preferred: TabSession | null): ResolvedSession {
  if (!preferred) {
    const { currentProjectId, currentBoardId, openTabs } = pickFirstBoardSession(projects);
    return { currentProjectId, currentBoardId, openTabs };
  }
  const openTabs = preferred.openTabs.flatMap(({ boardId }) => {
    const place = findBoard(projects, boardId);
    return place ? [{ boardId, projId: place.project.id }] : [];
  });
  const front = openTabs.find(({ boardId }) => boardId === preferred.currentBoardId) ?? openTabs[0];
  return { currentProjectId: front?.projId ?? null, currentBoardId: front?.boardId ?? null, openTabs };
}

function scoreOf({ openTabs, currentBoardId }: ResolvedSession): number {
  return openTabs.length * 2 + Number(currentBoardId !== null);
}
