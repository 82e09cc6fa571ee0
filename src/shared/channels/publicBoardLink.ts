import type { OpenCall } from './projectAnswers.ts';

export interface PublicBoardLinkCalls {
  'public-board-link:state': OpenCall;
  'public-board-link:list': OpenCall;
  'public-board-link:enable': OpenCall;
  'public-board-link:disable': OpenCall;
  'public-board-link:create': OpenCall;
  'public-board-link:update': OpenCall;
  'public-board-link:revoke': OpenCall;
  'public-board-link:guest-presence': OpenCall;
}
