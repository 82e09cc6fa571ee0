import type { Unbuilt } from './form.ts';

export interface LinkInviteCalls {
  'link-invite:create': Unbuilt;
  'link-invite:list': Unbuilt;
  'link-invite:revoke': Unbuilt;
  'link-invite:inspect': Unbuilt;
  'link-invite:accept': Unbuilt;
  'link-invite:peek-pending': Unbuilt;
  'link-invite:clear-pending': Unbuilt;
}

export interface LinkInviteEvents {
  'link-invite:opened': unknown;
}
