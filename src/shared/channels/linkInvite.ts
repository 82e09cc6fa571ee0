import type { OpenCall } from './projectAnswers.ts';

export interface LinkInviteCalls {
  'link-invite:create': OpenCall;
  'link-invite:list': OpenCall;
  'link-invite:revoke': OpenCall;
  'link-invite:inspect': OpenCall;
  'link-invite:accept': OpenCall;
  'link-invite:peek-pending': OpenCall;
  'link-invite:clear-pending': OpenCall;
}

export interface LinkInviteEvents {
  'link-invite:opened': unknown;
}
