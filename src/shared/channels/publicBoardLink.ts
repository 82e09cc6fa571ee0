import type { Call } from './form.ts';

export interface PublicBoardLinkCalls {
  'public-board-link:state': Call<unknown, unknown>;
  'public-board-link:list': Call<unknown, unknown>;
  'public-board-link:enable': Call<unknown, unknown>;
  'public-board-link:disable': Call<unknown, unknown>;
  'public-board-link:create': Call<unknown, unknown>;
  'public-board-link:update': Call<unknown, unknown>;
  'public-board-link:revoke': Call<unknown, unknown>;
  'public-board-link:guest-presence': Call<unknown, unknown>;
}
