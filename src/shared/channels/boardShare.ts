import type { OpenCall } from './projectAnswers.ts';

export interface BoardShareCalls {
  'board-share:list-inbox': OpenCall;
  'board-share:search-users': OpenCall;
  'board-share:list-profiles': OpenCall;
  'board-share:check-team-node-delete': OpenCall;
  'board-share:get-access': OpenCall;
  'board-share:create-invite': OpenCall;
  'board-share:respond-invite': OpenCall;
  'board-share:revoke-access': OpenCall;
  'board-share:read-self-leave-snapshot': OpenCall;
  'board-share:leave-access': OpenCall;
  'board-share:update-role': OpenCall;
  'board-share:set-mode': OpenCall;
  'board-share:start-preparation': OpenCall;
  'board-share:get-preparation-status': OpenCall;
  'board-share:solo-eligibility': OpenCall;
  'board-share:solo-migrate': OpenCall;
  'board-share:solo-settle': OpenCall;
  'board-share:subscribe-invites': OpenCall;
  'board-share:unsubscribe-invites': OpenCall;
  'board-share:team-external-list-inbox': OpenCall;
  'board-share:team-external-list-access': OpenCall;
  'board-share:team-external-invite': OpenCall;
  'board-share:team-external-respond': OpenCall;
  'board-share:team-external-revoke': OpenCall;
  'board-share:presence-summary': OpenCall;
}

export interface BoardShareEvents {
  'board-share:invites-changed': unknown;
}
