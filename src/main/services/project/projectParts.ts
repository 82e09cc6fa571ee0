import { type ProjectLocalCache, projectLocalCacheRepository } from './local/projectLocalCacheRepository.ts';
import { type ProjectAccount, projectAccount } from './projectAccount.ts';
import { type RunRemoteProjectWrite, runRemoteProjectWrite } from './projectWriteLeaseConnector.ts';

/** What the operations of the project store stand on. */
export interface ProjectParts {
  account: ProjectAccount;
  cache: ProjectLocalCache;
  runRemoteProjectWrite: RunRemoteProjectWrite;
}

/** Those of this process. */
export const projectParts: ProjectParts = {
  account: projectAccount,
  cache: projectLocalCacheRepository,
  runRemoteProjectWrite,
};
