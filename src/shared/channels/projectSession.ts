import type { Unbuilt } from './form.ts';

export interface ProjectSessionCalls {
  'project-session:get': Unbuilt;
  'project-session:upsert': Unbuilt;
}

export interface ProjectSessionSyncCalls {
  'project-session:get-local-sync': Unbuilt;
  'project-session:upsert-local-sync': Unbuilt;
}
