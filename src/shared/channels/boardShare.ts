import type { Unbuilt } from './form.ts';

export interface BoardShareCalls {
  'board-share:list-inbox': Unbuilt;
  'board-share:search-users': Unbuilt;
  'board-share:list-profiles': Unbuilt;
  'board-share:check-team-node-delete': Unbuilt;
  'board-share:get-access': Unbuilt;
  'board-share:create-invite': Unbuilt;
  'board-share:respond-invite': Unbuilt;
  'board-share:revoke-access': Unbuilt;
  'board-share:read-self-leave-snapshot': Unbuilt;
  'board-share:leave-access': Unbuilt;
  'board-share:update-role': Unbuilt;
  'board-share:set-mode': Unbuilt;
  'board-share:start-preparation': Unbuilt;
  'board-share:get-preparation-status': Unbuilt;
  'board-share:solo-eligibility': Unbuilt;
  'board-share:solo-migrate': Unbuilt;
  'board-share:solo-settle': Unbuilt;
  'board-share:subscribe-invites': Unbuilt;
  'board-share:unsubscribe-invites': Unbuilt;
  'board-share:team-external-list-inbox': Unbuilt;
  'board-share:team-external-list-access': Unbuilt;
  'board-share:team-external-invite': Unbuilt;
  'board-share:team-external-respond': Unbuilt;
  'board-share:team-external-revoke': Unbuilt;
  'board-share:presence-summary': Unbuilt;
}

export interface BoardShareEvents {
  'board-share:invites-changed': unknown;
}
