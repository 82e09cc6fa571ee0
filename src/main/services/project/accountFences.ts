/**
 * Runs an operation for one account. If the account changes or signs in again meanwhile, the result is discarded, even
 * if the server has carried out the operation.
 */

import type { ProjectRefusal } from '../../../shared/channels/projectAnswers.ts';
import type { LooseRecord } from '../../../shared/records/looseValues.ts';
import { runWhileCurrent } from '../../supabase/auth/accountGuard.ts';
import { failureCodeOf } from '../../utils/http.ts';
import type { ProjectAccount, ProjectUserWriteContext } from './projectAccount.ts';
import { ACCOUNT_CHANGED, refused } from './projectRefusals.ts';

/**
 * The client and the user id come from the captured write context, so an operation does not have
 * to look up the account again.
 */
export type AccountOperation<Answer extends object> = (
  client: ProjectUserWriteContext['client'],
  userId: string,
) => Promise<Answer>;

/** If the answer contains `success`, that value is used. */
export type Fenced<Answer extends object> = ({ success: true } & Answer) | ProjectRefusal;

/**
 * Both methods first compare the account that the page expects with the one that is signed in, and
 * only then start the operation. They differ in how strictly they identify the sign-in.
 */
export function createAccountFences(account: ProjectAccount) {
  async function run<Answer extends object>(
    context: ProjectUserWriteContext,
    operation: AccountOperation<Answer>,
    { isStillCurrent, fallback }: { isStillCurrent: () => boolean; fallback: string },
  ): Promise<Fenced<Answer>> {
    // Failures are caught in here, inside the account check, so a failed operation becomes a
    // refusal with a code, and a change of account is still checked around it.
    const answerOrRefusal = async (): Promise<Fenced<Answer>> => {
      try {
        return { success: true, ...(await operation(context.client, context.userId)) };
      } catch (error) {
        return refused('remote-error', failureCodeOf(error, fallback));
      }
    };
    return runWhileCurrent(isStillCurrent, answerOrRefusal, () => ACCOUNT_CHANGED);
  }

  return Object.freeze({
    async runBoardAccountOperation<Answer extends object>(
      { expectedUserId }: LooseRecord,
      operation: AccountOperation<Answer>,
      /** The prefix of the error codes. */
      namespace = 'board_share',
    ): Promise<Fenced<Answer>> {
      // The page must say which user it means. Without that, an operation started for one user
      // could run for whoever is signed in now.
      if (typeof expectedUserId !== 'string' || !expectedUserId) {
        return refused('account-mismatch', `${namespace}_expected_user_required`);
      }
      // The context is captured once. The comparison, the client and the later check all use this
      // same one, so they cannot refer to different accounts.
      const context = account.getUserWriteContext();
      if (!context) return refused('auth-unavailable', `${namespace}_auth_unavailable`);
      if (context.userId !== expectedUserId) return ACCOUNT_CHANGED;
      const isStillCurrent = () => account.isContextCurrent(context);
      // With the default prefix, an error that has no code of its own is reported as
      // board_share_remote_request_failed.
      return run(context, operation, { isStillCurrent, fallback: `${namespace}_remote_request_failed` });
    },

    /** For leaving a shared board. The operation is valid only for the sign-in that the page has seen. */
    async runBoardSessionOperation<Answer extends object>(
      { expectedUserId, expectedSessionIncarnation }: LooseRecord,
      operation: AccountOperation<Answer>,
    ): Promise<Fenced<Answer>> {
      // The incarnation must be a whole number from 1 upwards: 0, 1.5 and the text '1' are refused
      // before the account is looked at.
      const isFenced =
        typeof expectedUserId === 'string' &&
        expectedUserId !== '' &&
        Number.isSafeInteger(expectedSessionIncarnation) &&
        Number(expectedSessionIncarnation) >= 1;
      if (!isFenced) return refused('account-mismatch', 'board_share_session_fence_required');
      const context = account.getUserWriteContext();
      if (!context) return refused('auth-unavailable', 'project_write_account_changed');
      const { userId, sessionIncarnation, expectedAccountScope } = context;
      // The same user with another incarnation is refused too, because the page has then seen an
      // earlier sign-in.
      if (userId !== expectedUserId || sessionIncarnation !== expectedSessionIncarnation) return ACCOUNT_CHANGED;
      // The generation is captured anew at each check and compared with the one in the context, so
      // a change of generation also ends the operation's validity.
      const isStillCurrent = () =>
        account.isContextCurrent(context) &&
        account.captureAccountScope().generation === expectedAccountScope.generation;
      return run(context, operation, { isStillCurrent, fallback: 'board_share_remote_request_failed' });
    },
  });
}
