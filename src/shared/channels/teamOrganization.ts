import type { Unbuilt } from './form.ts';

export interface TeamOrganizationCalls {
  'team-organization:create-folder': Unbuilt;
  'team-organization:create-board': Unbuilt;
  'team-organization:rename-folder': Unbuilt;
  'team-organization:move-board': Unbuilt;
  'team-organization:rename-board': Unbuilt;
  'team-organization:delete-folder': Unbuilt;
  'team-organization:read-membership': Unbuilt;
  'team-organization:search-members': Unbuilt;
  'team-organization:invite-member': Unbuilt;
  'team-organization:accept-invite': Unbuilt;
  'team-organization:update-name': Unbuilt;
  'team-organization:change-role': Unbuilt;
  'team-organization:revoke-member': Unbuilt;
  'team-organization:request-owner-transfer': Unbuilt;
  'team-organization:cancel-owner-transfer': Unbuilt;
  'team-organization:accept-owner-transfer': Unbuilt;
}
