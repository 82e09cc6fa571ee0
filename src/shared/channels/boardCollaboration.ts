import type { Unbuilt } from './form.ts';

export interface BoardCollaborationCalls {
  'board-collaboration:connect': Unbuilt;
  'board-collaboration:disconnect': Unbuilt;
  'board-collaboration:apply-update': Unbuilt;
  'board-collaboration:has-unconfirmed-changes': Unbuilt;
}

export interface BoardCollaborationMessages {
  'board-collaboration:set-awareness': unknown;
}

export interface BoardCollaborationEvents {
  'board-collaboration:event': unknown;
  'board-collaboration:canvases': unknown;
}
