import { codeOf } from '../../../shared/errors/codedError.ts';
import { recoverAccountWrites } from '../../services/account/accountWriteLeaseExecution.ts';
import { authSessionProvider as provider } from './authSessionProvider.ts';

let lastIncarnation = 0;

/**
 * Releases write leases that stayed open on the server after a crash or a sign-out. Runs in the background, once after
 * each sign-in, so that leases are also released if the user doesn't write anything.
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
