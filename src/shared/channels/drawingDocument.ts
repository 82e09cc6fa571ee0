import type { Unbuilt } from './form.ts';

export interface DrawingDocumentCalls {
  'drawing-document:create': Unbuilt;
  'drawing-document:save': Unbuilt;
  'drawing-document:load': Unbuilt;
  'drawing-document:list': Unbuilt;
  'drawing-document:list-summaries': Unbuilt;
  'drawing-document:delete': Unbuilt;
  'drawing-document:claim-edit': Unbuilt;
  'drawing-document:release-edit': Unbuilt;
  'drawing-document:import-overlay-media': Unbuilt;
  'drawing-document:read-overlay-media': Unbuilt;
  'drawing-document:server-status': Unbuilt;
  'drawing-document:server-link': Unbuilt;
  'drawing-document:ai-draft-list': Unbuilt;
  'drawing-document:ai-draft-claim': Unbuilt;
  'drawing-document:ai-draft-release': Unbuilt;
  'drawing-document:ai-draft-finish': Unbuilt;
  'drawing-document:ai-draft-discard': Unbuilt;
}
