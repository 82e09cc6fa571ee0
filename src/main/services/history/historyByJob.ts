/** Finds the history entry of a job of the signed-in user. Read-only. */

import type { HistoryByJobAnswer } from '../../../shared/channels/history.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { COUNTED, rowOf } from '../project/remote/remoteRows.ts';
import type { HistoryParts } from './historyParts.ts';

type Failure = Extract<HistoryByJobAnswer, { ok: false }>['error'];

export function createHistoryByJob({ accounts, openUser }: Pick<HistoryParts, 'accounts' | 'openUser'>) {
  return async function resolveHistoryByJob(payload: unknown): Promise<HistoryByJobAnswer> {
    const jobId = textOf(recordOf(payload).jobId);
    if (!jobId) return failed('missing_job_id');
    try {
      const user = await openUser();
      // Only `auth_required` is reported as not being signed in. Any other error means that the
      // sign-in state could not be determined.
      if (user.error) return failed(user.error === 'auth_required' ? 'not_logged_in' : 'auth_unavailable');
      const { client, userId, expectedAccountScope } = user;
      // The account is compared before the query and again after it, because both `openUser` and
      // the query wait. The second comparison discards a row that was read for an account that is
      // no longer current.
      if (!accounts.isAccountScopeCurrent(expectedAccountScope)) return failed('auth_account_changed');
      // The filter on `user_id` limits the result to the user's own jobs, whatever id the payload
      // contains.
      const jobs = client.from('jobs').select('history_id', COUNTED).eq('id', jobId).eq('user_id', userId).limit(1);
      const job = await rowOf(jobs);
      if (!accounts.isAccountScopeCurrent(expectedAccountScope)) return failed('auth_account_changed');
      // No row, or a row without a history id, is a successful answer with null, unlike a failed
      // read.
      return { ok: true, historyId: textOf(job?.history_id) || null };
    } catch (error) {
      console.warn('[history:resolve-by-job]', messageOf(error));
      return failed('read_failed');
    }
  };
}

function failed(error: Failure): HistoryByJobAnswer {
  return { ok: false, error, historyId: null };
}
