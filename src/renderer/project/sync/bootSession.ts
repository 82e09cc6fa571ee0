/** Selects the tabs at startup. The projects always come from the server, but the tabs may come from this computer. */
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
  // If both are equal, use the server's list, so that no tab leads to a deleted row.
  return localProjects.length > 0 && localScore > remoteScore
    ? { ...choice, sessionSource: 'local', session: local }
    : { ...choice, sessionSource: 'remote' };
}

/** Returns the tabs whose boards are listed, with their current folders. */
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

/**
 * Keeps the tabs of boards that are not listed yet: those of teams and other users are listed after the own ones. After a
 * sign-out, this computer no longer knows them either.
 */
export function withUnlistedTabs(session: ResolvedSession, { openTabs, ...front }: TabSession): ResolvedSession {
  const listed = new Map(session.openTabs.map((tab) => [tab.boardId, tab]));
  return {
    currentProjectId: listed.get(front.currentBoardId ?? '')?.projId ?? front.currentProjectId,
    currentBoardId: front.currentBoardId,
    openTabs: openTabs.map((tab) => listed.get(tab.boardId) ?? tab),
  };
}

function scoreOf({ openTabs, currentBoardId }: ResolvedSession): number {
  return openTabs.length * 2 + Number(currentBoardId !== null);
}
