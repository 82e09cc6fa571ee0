/**
 * Every write to projects on the server passes through here. It runs inside the account's write lease, or directly if
 * leases are switched off.
 */
import { codedError } from '../../../shared/errors/codedError.ts';
import { type AccountScope, authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { type LeasedWrite, PROJECT_WRITE_LEASE_FLAG, runProjectWrite } from '../account/accountWriteLeaseExecution.ts';
import type { ProjectSessions } from './projectAccount.ts';

export interface ProjectWrite<Result> {
  write: LeasedWrite<Result>['write'];
  /** The caller captured both values together with its data client. */
  userId?: string;
  /**
   * If left out, the current scope is used, so a change since the client was captured can then be
   * noticed by `userId` alone.
   */
  expectedAccountScope?: AccountScope;
}

export type RunRemoteProjectWrite = <Result>(request: ProjectWrite<Result>) => Promise<Result>;

export interface ProjectWriteLeaseConnectorOptions {
  env?: Record<string, string | undefined>;
  authSessionProvider?: Pick<
    ProjectSessions,
    'isCurrentSessionUsable' | 'captureAccountScope' | 'isAccountScopeCurrent'
  >;
  execution?: { runProjectWrite: typeof runProjectWrite };
}

export function createProjectWriteLeaseConnector({
  env = process.env,
  authSessionProvider: sessions = authSessionProvider,
  execution = { runProjectWrite },
}: ProjectWriteLeaseConnectorOptions = {}): { runRemoteProjectWrite: RunRemoteProjectWrite } {
  return Object.freeze({
    async runRemoteProjectWrite<Result>({ write, userId, expectedAccountScope }: ProjectWrite<Result>) {
      // Checked before the flag, so a wrong call fails in both modes.
      if (typeof write !== 'function') throw refusal('account_write_lease_write_required');
      // Without leases the account isn't checked here, and `userId` may be missing.
      if (env[PROJECT_WRITE_LEASE_FLAG] !== '1') return write();
      if (!sessions.isCurrentSessionUsable()) throw refusal('account_write_lease_auth_unusable');
      const current = sessions.captureAccountScope();
      const expected = expectedAccountScope ?? current;
      // The user and the generation must both match. If `expected` has generation 4 and `current`
      // has 5, the write is refused even for the same user. With leases on, a missing `userId` is
      // refused as well, although the field is optional.
      const isOfAccount =
        Boolean(userId) &&
        expected.userId === userId &&
        current.userId === userId &&
        expected.generation === current.generation &&
        sessions.isAccountScopeCurrent(expected);
      if (!isOfAccount) throw refusal('account_write_lease_account_changed');
      return execution.runProjectWrite({ write, expectedAccountScope: expected });
    },
  });
}

export const { runRemoteProjectWrite } = createProjectWriteLeaseConnector();

/**
 * Each refusal is thrown before `write` is called, so nothing has been written when the caller
 * gets one.
 */
function refusal(code: string) {
  return codedError(code, { accountWriteLeaseBoundary: true });
}
