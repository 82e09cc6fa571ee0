import type { Call } from './form.ts';

export interface BoardCollaborationCalls {
  'board-collaboration:connect': Call<unknown, unknown>;
  'board-collaboration:disconnect': Call<unknown, unknown>;
  'board-collaboration:apply-update': Call<unknown, unknown>;
  'board-collaboration:has-unconfirmed-changes': Call<unknown, unknown>;
}

export interface BoardCollaborationMessages {
  'board-collaboration:set-awareness': unknown;
}

export interface BoardCollaborationEvents {
  'board-collaboration:event': unknown;
  'board-collaboration:canvases': unknown;
}
