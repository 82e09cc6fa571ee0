/** What the submits work with: the signed-in account, the API server, the job watchers, the jobs table, the pictures. */
import { authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { type JobLifecycle, jobLifecycle } from '../jobs/jobLifecycle.ts';
import * as watchers from '../jobs/jobWatchers.ts';
import * as routes from '../server/aiServerRoutes.ts';
import { isConfigured } from '../server/paidAiServerClient.ts';
import type { AccountSession } from './requestAccount.ts';

export interface SubmitHost {
  session: AccountSession;
  server: typeof routes & { isConfigured: typeof isConfigured };
  watchers: Pick<
    typeof watchers,
    | 'watchServerTextToImageJob'
    | 'watchServerGeminiImageJob'
    | 'watchServerBgRemoveJob'
    | 'watchServerMagicEraseJob'
    | 'watchServerUpscalerJob'
  >;
  lifecycle: Pick<JobLifecycle, 'upsertLocalJobCache'>;
}

export const submitHost: SubmitHost = {
  session: authSessionProvider,
  server: { ...routes, isConfigured },
  watchers,
  lifecycle: jobLifecycle,
};
