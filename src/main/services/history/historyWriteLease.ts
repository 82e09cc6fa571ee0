/** Writes to the server's history run inside the account's write lease, as those to its projects do. */
import { PROJECT_WRITE_LEASE_FLAG, runHistoryWrite } from '../account/accountWriteLeaseExecution.ts';
import { createProjectWriteLeaseConnector } from '../project/projectWriteLeaseConnector.ts';

export const { runRemoteProjectWrite: runRemoteHistoryWrite } = createProjectWriteLeaseConnector({
  execution: { runProjectWrite: runHistoryWrite },
});

/** Then an entry counts as kept only once the server has it. */
export function isHistoryWriteLeaseEnabled(env: Record<string, string | undefined> = process.env): boolean {
  return env[PROJECT_WRITE_LEASE_FLAG] === '1';
}
