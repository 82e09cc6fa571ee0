import type { Call } from './form.ts';

export interface LinkInviteCalls {
  'link-invite:create': Call<unknown, unknown>;
  'link-invite:list': Call<unknown, unknown>;
  'link-invite:revoke': Call<unknown, unknown>;
  'link-invite:inspect': Call<unknown, unknown>;
  'link-invite:accept': Call<unknown, unknown>;
  'link-invite:peek-pending': Call<unknown, unknown>;
  'link-invite:clear-pending': Call<unknown, unknown>;
}

export interface LinkInviteEvents {
  'link-invite:opened': unknown;
}
