import type { Call } from './form.ts';

export interface ProjectSessionCalls {
  'project-session:get': Call<unknown, unknown>;
  'project-session:upsert': Call<unknown, unknown>;
}

export interface ProjectSessionSyncCalls {
  'project-session:get-local-sync': Call<unknown, unknown>;
  'project-session:upsert-local-sync': Call<unknown, unknown>;
}
