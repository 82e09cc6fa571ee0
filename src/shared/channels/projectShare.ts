import type { Unbuilt } from './form.ts';

export interface ProjectShareCalls {
  'project-share:search-users': Unbuilt;
  'project-share:list-inbox': Unbuilt;
  'project-share:list-members': Unbuilt;
  'project-share:list-profiles': Unbuilt;
  'project-share:create-invite': Unbuilt;
  'project-share:respond-invite': Unbuilt;
  'project-share:leave-access': Unbuilt;
  'project-share:revoke-access': Unbuilt;
  'project-share:update-role': Unbuilt;
}
