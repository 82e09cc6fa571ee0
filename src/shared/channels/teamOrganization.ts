import type { Call } from './form.ts';

export interface TeamOrganizationCalls {
  'team-organization:create-folder': Call<unknown, unknown>;
  'team-organization:create-board': Call<unknown, unknown>;
  'team-organization:rename-folder': Call<unknown, unknown>;
  'team-organization:move-board': Call<unknown, unknown>;
  'team-organization:rename-board': Call<unknown, unknown>;
  'team-organization:delete-folder': Call<unknown, unknown>;
  'team-organization:read-membership': Call<unknown, unknown>;
  'team-organization:search-members': Call<unknown, unknown>;
  'team-organization:invite-member': Call<unknown, unknown>;
  'team-organization:accept-invite': Call<unknown, unknown>;
  'team-organization:update-name': Call<unknown, unknown>;
  'team-organization:change-role': Call<unknown, unknown>;
  'team-organization:revoke-member': Call<unknown, unknown>;
  'team-organization:request-owner-transfer': Call<unknown, unknown>;
  'team-organization:cancel-owner-transfer': Call<unknown, unknown>;
  'team-organization:accept-owner-transfer': Call<unknown, unknown>;
}
