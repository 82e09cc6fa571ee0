/*
 * Reads the shared projects from the server and commits them for the account that asked. The
 * account scope captured before the read is checked again after it, so a list that arrives late
 * cannot end up under another sign-in.
 */
import type { ProjectRecord } from '../../../shared/board/records.ts';
import type { ReadProjectsOptions } from '../../../shared/channels/project.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { AccountScope } from '../../bridge/index.ts';
import { normalizeProjects } from '../state/projectsState.ts';

export interface SharedProjectsClient {
  captureAccountScope: () => AccountScope | null;
  isAccountScopeCurrent: (scope: AccountScope) => boolean;
  readSharedProjects: (question: ReadProjectsOptions) => Promise<unknown>;
  commitSharedProjects: (projects: ProjectRecord[]) => boolean;
}

/** Reloads the projects that others share with the account. Returns false if the result was discarded. */
export async function refreshSharedProjects(
  accountUserId: string | null,
  client: SharedProjectsClient,
): Promise<boolean> {
  const scope = client.captureAccountScope();
  if (!scope?.userId || scope.userId !== accountUserId) return false;
  const steps = [client.readSharedProjects, client.isAccountScopeCurrent, client.commitSharedProjects];
  // This check comes after the scope check, so a wrong account gets false even from an incomplete
  // client.
  if (!steps.every((step) => typeof step === 'function')) throw codedError('board_share_refresh_client_unavailable');
  const answer = await client.readSharedProjects({
    forceRemote: true,
    sharedOnly: true,
    expectedUserId: accountUserId,
  });
  // The account may have changed during the await. An answer that is not an array is dropped in
  // the same quiet way, without an error.
  if (!client.isAccountScopeCurrent(scope) || !Array.isArray(answer)) return false;
  return client.commitSharedProjects(normalizeProjects(answer)) === true;
}
