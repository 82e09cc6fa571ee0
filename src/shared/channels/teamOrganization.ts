import type { OpenCall } from './projectAnswers.ts';

export interface TeamOrganizationCalls {
  'team-organization:create-folder': OpenCall;
  'team-organization:create-board': OpenCall;
  'team-organization:rename-folder': OpenCall;
  'team-organization:move-board': OpenCall;
  'team-organization:rename-board': OpenCall;
  'team-organization:delete-folder': OpenCall;
  'team-organization:read-membership': OpenCall;
  'team-organization:search-members': OpenCall;
  'team-organization:invite-member': OpenCall;
  'team-organization:accept-invite': OpenCall;
  'team-organization:update-name': OpenCall;
  'team-organization:change-role': OpenCall;
  'team-organization:revoke-member': OpenCall;
  'team-organization:request-owner-transfer': OpenCall;
  'team-organization:cancel-owner-transfer': OpenCall;
  'team-organization:accept-owner-transfer': OpenCall;
}
