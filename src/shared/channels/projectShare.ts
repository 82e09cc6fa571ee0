import type { Call } from './form.ts';

export interface ProjectShareCalls {
  'project-share:search-users': Call<unknown, unknown>;
  'project-share:list-inbox': Call<unknown, unknown>;
  'project-share:list-members': Call<unknown, unknown>;
  'project-share:list-profiles': Call<unknown, unknown>;
  'project-share:create-invite': Call<unknown, unknown>;
  'project-share:respond-invite': Call<unknown, unknown>;
  'project-share:leave-access': Call<unknown, unknown>;
  'project-share:revoke-access': Call<unknown, unknown>;
  'project-share:update-role': Call<unknown, unknown>;
}
