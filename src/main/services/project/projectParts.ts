import { type ProjectLocalCache, projectLocalCacheRepository } from './local/projectLocalCacheRepository.ts';
import { type ProjectAccount, projectAccount } from './projectAccount.ts';
import { type RunRemoteProjectWrite, runRemoteProjectWrite } from './projectWriteLeaseConnector.ts';

/** The services that the operations of the project store use. */
export interface ProjectParts {
  account: ProjectAccount;
  cache: ProjectLocalCache;
  runRemoteProjectWrite: RunRemoteProjectWrite;
}

/** The instances that the whole process shares. */
export const projectParts: ProjectParts = {
  account: projectAccount,
  cache: projectLocalCacheRepository,
  runRemoteProjectWrite,
};
