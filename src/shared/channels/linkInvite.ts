import type { Call } from './form.ts';
import type { OpenCall } from './projectAnswers.ts';

export interface LinkInviteCalls {
  'link-invite:create': OpenCall;
  'link-invite:list': OpenCall;
  'link-invite:revoke': OpenCall;
  'link-invite:inspect': OpenCall;
  'link-invite:accept': OpenCall;
  'link-invite:peek-pending': Call<void, { token: string | null }>;
  'link-invite:clear-pending': Call<{ token?: string }, { success: boolean }>;
}

export interface LinkInviteEvents {
  'link-invite:opened': unknown;
}
