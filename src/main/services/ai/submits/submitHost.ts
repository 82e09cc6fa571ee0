/**
 * The services that the submits use: the signed-in account, the API server, the job watchers, the jobs table and the
 * images.
 */

import type { AccountSessions } from '../../../supabase/auth/accountGuard.ts';
import { authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { type PreparedReferenceMarkers, preparedReferenceMarkers } from '../images/preSubmitPreparedAssetCleanup.ts';
import { type AssetAccess, assetAccess } from '../images/serverReadableAssets.ts';
import { type JobLifecycle, jobLifecycle } from '../jobs/jobLifecycle.ts';
import { watchServerJob } from '../jobs/jobWatchers.ts';
import * as routes from '../server/aiServerRoutes.ts';
import { getConfigurationSummary, isConfigured } from '../server/paidAiServerClient.ts';

/**
 * Submits receive these services as an argument instead of importing them, so a test can run the
 * same code with its own server, account and records.
 */
export interface SubmitHost {
  session: AccountSessions;
  /**
   * Derived from the routes module, so a function exported there becomes part of this type without
   * a change here.
   */
  server: typeof routes & {
    isConfigured: typeof isConfigured;
    getConfigurationSummary: typeof getConfigurationSummary;
  };
  watchServerJob: typeof watchServerJob;
  /**
   * Limited to the two methods that write rows, so another implementation needs no more than
   * these.
   */
  lifecycle: Pick<JobLifecycle, 'persistJob' | 'upsertLocalJobCache'>;
  assets: AssetAccess;
  markers: PreparedReferenceMarkers;
}

/**
 * The configuration functions come from another module and are spread after the routes, so they
 * would win over routes of the same name.
 */
export const submitHost: SubmitHost = {
  session: authSessionProvider,
  server: { ...routes, isConfigured, getConfigurationSummary },
  watchServerJob,
  lifecycle: jobLifecycle,
  assets: assetAccess,
  markers: preparedReferenceMarkers,
};
