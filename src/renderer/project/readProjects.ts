import { messageOf } from '../../shared/errors/codedError.ts';
import { captureAccountScope, invokeMain, isAccountScopeCurrent, isFlagOn } from '../bridge/index.ts';
import { projects } from './index.ts';
import { normalizeProjects } from './state/projectsState.ts';

/**
 * Reads the projects for windows that show a single document and need its access rights. Only the main window saves the
 * list and the tabs.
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
  // The list that includes the teams repeats the entries of the other list.
  const byId = new Map(lists.flatMap(normalizeProjects).map((project) => [project.id, project]));
  projects.store.setState({ projects: [...byId.values()], status: 'ready' });
}
