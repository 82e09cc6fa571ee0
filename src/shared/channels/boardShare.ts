import type { Call } from './form.ts';

export interface BoardShareCalls {
  'board-share:list-inbox': Call<unknown, unknown>;
  'board-share:search-users': Call<unknown, unknown>;
  'board-share:list-profiles': Call<unknown, unknown>;
  'board-share:check-team-node-delete': Call<unknown, unknown>;
  'board-share:get-access': Call<unknown, unknown>;
  'board-share:create-invite': Call<unknown, unknown>;
  'board-share:respond-invite': Call<unknown, unknown>;
  'board-share:revoke-access': Call<unknown, unknown>;
  'board-share:read-self-leave-snapshot': Call<unknown, unknown>;
  'board-share:leave-access': Call<unknown, unknown>;
  'board-share:update-role': Call<unknown, unknown>;
  'board-share:set-mode': Call<unknown, unknown>;
  'board-share:start-preparation': Call<unknown, unknown>;
  'board-share:get-preparation-status': Call<unknown, unknown>;
  'board-share:solo-eligibility': Call<unknown, unknown>;
  'board-share:solo-migrate': Call<unknown, unknown>;
  'board-share:solo-settle': Call<unknown, unknown>;
  'board-share:subscribe-invites': Call<unknown, unknown>;
  'board-share:unsubscribe-invites': Call<unknown, unknown>;
  'board-share:team-external-list-inbox': Call<unknown, unknown>;
  'board-share:team-external-list-access': Call<unknown, unknown>;
  'board-share:team-external-invite': Call<unknown, unknown>;
  'board-share:team-external-respond': Call<unknown, unknown>;
  'board-share:team-external-revoke': Call<unknown, unknown>;
  'board-share:presence-summary': Call<unknown, unknown>;
}

export interface BoardShareEvents {
  'board-share:invites-changed': unknown;
}
