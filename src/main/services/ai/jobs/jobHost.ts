/** What the channels of the jobs work with. */
import type { TeamHistoryDetailItem } from '../../../../shared/history/teamHistory.ts';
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
  /** The history entry of a team's tile pattern; null if it was not stored. */
  readTeamTile(row: JobRow, account: PaidAiRequestScope): Promise<TeamHistoryDetailItem | null>;
  /** The nodes that name the id, on all boards of a stored row, as the server holds them. */
  readStoredNodes(scope: AccountScope, boardId: string, namedId: string): Promise<unknown[]>;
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

/** Null for a job that is not this user's. */
export function readOwnJob({ database }: Pick<JobHost, 'database'>, jobId: string, userId: string): LocalJobRow | null {
  const rows = database().query<LocalJobRow>('SELECT * FROM jobs WHERE id = ? AND user_id = ?', [jobId, userId]);
  return rows[0] ?? null;
}

/** Whether the server speaks of the same job on the same board of a team. */
export function isSameTeamJob(row: LooseRecord, status: LooseRecord | null): status is LooseRecord {
  const { success, ownerScope, organizationId, projectId, jobId, boardId } = status ?? {};
  const isNamed = success === true && ownerScope === 'organization' && organizationId && projectId;
  return Boolean(isNamed && jobId === row.id && boardId === row.board_id);
}
