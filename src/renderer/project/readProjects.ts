import { messageOf } from '../../shared/errors/codedError.ts';
import { captureAccountScope, invokeMain, isAccountScopeCurrent, isFlagOn } from '../bridge/index.ts';
import { projects } from './index.ts';
import { normalizeProjects } from './state/projectsState.ts';

/**
 * For windows that show a document of a project and need to know its rights. The main window alone saves the list and
 * its tabs.
 */
export async function readProjectsOnce(): Promise<void> {
  const scope = captureAccountScope();
  const expectedUserId = scope.userId;
  const wishes = [{ includeShared: true }, ...(isFlagOn('TEAM_PLAN_ENABLED') ? [{ allowTeam: true }] : [])];
  const lists = await Promise.all(
    wishes.map((wish) =>
      invokeMain('project:get-all', { expectedUserId, ...wish }).catch((error: unknown) => {
        console.warn('[projects] a list could not be read:', messageOf(error));
        return [];
      }),
    ),
  );
  if (!isAccountScopeCurrent(scope)) return;
  // The list with the teams repeats the others.
  const byId = new Map(lists.flatMap(normalizeProjects).map((project) => [project.id, project]));
  projects.store.setState({ projects: [...byId.values()], status: 'ready' });
}
