/** Follows the access rights in windows that show a single document. The main window uses its project list instead. */

import { resolveBoardAuthority } from '../../../shared/board/access/boardAuthority.ts';
import type { ReadProjectsOptions } from '../../../shared/channels/project.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { captureAccountScope, invokeMain, isAccountScopeCurrent } from '../../bridge/index.ts';
import { projects } from '../index.ts';
import { findBoard, normalizeProjects } from '../state/projectsState.ts';
import { followRights } from './inviteNotices.ts';

/**
 * The list that contains the project. If reading it fails, the request is rejected instead of returning a shorter list.
 */
const LISTS = {
  owned: {},
  shared: { sharedOnly: true },
  team: { allowTeam: true },
} as const satisfies Record<string, ReadProjectsOptions>;

/**
 * Calls `tell` with true when the project is deleted or the account loses access to it, and with false when it is back.
 * Returns the function that ends it.
 */
export function followLostAccess(boardId: ProjectId, tell: (isLost: boolean) => void): () => void {
  return followRights(() => {
    void readIsLost(boardId).then((isLost) => isLost !== null && tell(isLost));
  });
}

/** Also updates the rights in this window. Returns null if the server did not answer. */
async function readIsLost(boardId: ProjectId): Promise<boolean | null> {
  const place = findBoard(projects.store.getState().projects, boardId);
  // Project lists don't contain the hidden home project.
  if (!place) return null;
  const scope = captureAccountScope();
  const wish = { expectedUserId: scope.userId, forceRemote: true, ...LISTS[resolveBoardAuthority(place).ownership] };
  const answer = await invokeMain('project:get-all', wish).catch(() => null);
  if (!isAccountScopeCurrent(scope) || !Array.isArray(answer)) return null;
  const current = findBoard(normalizeProjects(answer), boardId)?.project;
  if (!current) return true;
  // The role may have changed. Without this, the document would stay read-only for somebody who may edit it now.
  const others = projects.store.getState().projects.filter(({ id }) => id !== current.id);
  projects.store.setState({ projects: [current, ...others] });
  return false;
}
