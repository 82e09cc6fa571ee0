import { codeOf } from '../../../shared/errors/codedError.ts';
import { recoverAccountWrites } from '../../services/account/accountWriteLeaseExecution.ts';
import { authSessionProvider as provider } from './authSessionProvider.ts';

let lastIncarnation = 0;

/**
 * Hands back, behind the sign-in, what a crash, a quit or a sign-out left open on the server, also for an account that
 * never writes again. One pass for each sign-in.
 */
export function recoverLeftoverWriteLeases(): void {
  const incarnation = provider.getSessionIncarnation();
  if (incarnation === lastIncarnation) return;
  lastIncarnation = incarnation;
  const scope = provider.captureAccountScope();
  Promise.resolve(scope)
    .then(recoverAccountWrites)
    .catch((error: unknown) => {
      const code = codeOf(error) ?? 'account_write_lease_recovery_failed';
      console.warn('[Auth] leftover write lease recovery deferred:', code);
    });
}
