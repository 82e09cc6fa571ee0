import type { OpenCall } from './projectAnswers.ts';

export interface ProjectShareCalls {
  'project-share:search-users': OpenCall;
  'project-share:list-inbox': OpenCall;
  'project-share:list-members': OpenCall;
  'project-share:list-profiles': OpenCall;
  'project-share:create-invite': OpenCall;
  'project-share:respond-invite': OpenCall;
  'project-share:leave-access': OpenCall;
  'project-share:revoke-access': OpenCall;
  'project-share:update-role': OpenCall;
}
