/** The services that the job channels use. */

import type { TeamHistoryDetailItem } from '../../../../shared/history/teamHistory.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { getDb, type LocalDatabase } from '../../../db/index.ts';
import { type AccountScope, authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { cancelJob, getJobStatus, getTeamTextToImageJobStatus } from '../server/aiServerRoutes.ts';
import { isConfigured } from '../server/paidAiServerClient.ts';
import { type JobLifecycle, jobLifecycle, type LocalJobRow } from './jobLifecycle.ts';
import { type MaterializationProofs, materializationProofs } from './materializationProofs.ts';
import type { PaidAiRequestScope } from './paidAiRequestAccountScope.ts';
import { createRemoteJobs, type RemoteJobs } from './remoteJobs.ts';
import type { JobRow } from './rendererJob.ts';
import { readStoredNodes } from './storedNodes.ts';
import { readTeamTile } from './teamTiles.ts';

export interface JobHost {
  session: Pick<typeof authSessionProvider, 'captureAccountScope' | 'isAccountScopeCurrent' | 'getSessionIncarnation'>;
  database: () => LocalDatabase;
  lifecycle: JobLifecycle;
  proofs: MaterializationProofs;
  remote: RemoteJobs;
  server: {
    isConfigured: typeof isConfigured;
    getJobStatus: typeof getJobStatus;
    getTeamTextToImageJobStatus: typeof getTeamTextToImageJobStatus;
    cancelJob: typeof cancelJob;
  };
  /** Returns the history entry of a team's tile pattern, or null if it was not stored. */
  readTeamTile(row: JobRow, account: PaidAiRequestScope): Promise<TeamHistoryDetailItem | null>;
  /** Returns the nodes that mention the id, from all boards of a stored row on the server. */
  readStoredNodes(scope: AccountScope, boardId: ProjectId, namedId: string): Promise<unknown[]>;
}

export const jobHost: JobHost = {
  session: authSessionProvider,
  database: getDb,
  lifecycle: jobLifecycle,
  proofs: materializationProofs,
  remote: createRemoteJobs(),
  server: { isConfigured, getJobStatus, getTeamTextToImageJobStatus, cancelJob },
  readTeamTile,
  readStoredNodes,
};

/** Returns null if the job belongs to another user. */
export function readOwnJob({ database }: Pick<JobHost, 'database'>, jobId: string, userId: string): LocalJobRow | null {
  const rows = database().query<LocalJobRow>('SELECT * FROM jobs WHERE id = ? AND user_id = ?', [jobId, userId]);
  return rows[0] ?? null;
}

/** Returns whether the server's status is for the same job on the same team board. */
export function isSameTeamJob(row: LooseRecord, status: LooseRecord | null): status is LooseRecord {
  const { success, ownerScope, organizationId, projectId, jobId, boardId } = status ?? {};
  const isNamed = success === true && ownerScope === 'organization' && organizationId && projectId;
  return Boolean(isNamed && jobId === row.id && boardId === row.board_id);
}
