import type { Unbuilt } from './form.ts';

export interface PublicBoardLinkCalls {
  'public-board-link:state': Unbuilt;
  'public-board-link:list': Unbuilt;
  'public-board-link:enable': Unbuilt;
  'public-board-link:disable': Unbuilt;
  'public-board-link:create': Unbuilt;
  'public-board-link:update': Unbuilt;
  'public-board-link:revoke': Unbuilt;
  'public-board-link:guest-presence': Unbuilt;
}
