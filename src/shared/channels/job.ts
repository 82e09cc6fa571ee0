import type { Call } from './form.ts';

export interface JobCalls {
  'job:cancel': Call<unknown, unknown>;
  'job:issue-materialization-proof': Call<unknown, unknown>;
  'job:update-lifecycle': Call<unknown, unknown>;
  'job:list': Call<unknown, unknown>;
}

export interface JobEvents {
  'job:created': unknown;
  'job:updated': unknown;
  'job:completed': unknown;
  'job:failed': unknown;
  'job:cancelled': unknown;
}
