import type { OpenCall } from './projectAnswers.ts';

export interface BoardCollaborationCalls {
  'board-collaboration:connect': OpenCall;
  'board-collaboration:disconnect': OpenCall;
  'board-collaboration:apply-update': OpenCall;
  'board-collaboration:has-unconfirmed-changes': OpenCall;
}

export interface BoardCollaborationMessages {
  'board-collaboration:set-awareness': unknown;
}

export interface BoardCollaborationEvents {
  'board-collaboration:event': unknown;
  'board-collaboration:canvases': unknown;
}
