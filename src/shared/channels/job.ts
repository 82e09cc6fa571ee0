import type { Unbuilt } from './form.ts';

export interface JobCalls {
  'job:cancel': Unbuilt;
  'job:issue-materialization-proof': Unbuilt;
  'job:update-lifecycle': Unbuilt;
  'job:list': Unbuilt;
}

export interface JobEvents {
  'job:created': unknown;
  'job:updated': unknown;
  'job:completed': unknown;
  'job:failed': unknown;
  'job:cancelled': unknown;
}
