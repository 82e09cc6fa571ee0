/** Writes to the history on the server run inside the account's write lease, like those to its projects. */
import { PROJECT_WRITE_LEASE_FLAG, runHistoryWrite } from '../account/accountWriteLeaseExecution.ts';
import { createProjectWriteLeaseConnector } from '../project/projectWriteLeaseConnector.ts';

export const { runRemoteProjectWrite: runRemoteHistoryWrite } = createProjectWriteLeaseConnector({
  execution: { runProjectWrite: runHistoryWrite },
});

/** If this is true, an entry counts as saved only once the server has it. */
export function isHistoryWriteLeaseEnabled(env: Record<string, string | undefined> = process.env): boolean {
  return env[PROJECT_WRITE_LEASE_FLAG] === '1';
}
