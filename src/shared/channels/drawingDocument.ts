import type { Call } from './form.ts';

export interface DrawingDocumentCalls {
  'drawing-document:create': Call<unknown, unknown>;
  'drawing-document:save': Call<unknown, unknown>;
  'drawing-document:load': Call<unknown, unknown>;
  'drawing-document:list': Call<unknown, unknown>;
  'drawing-document:list-summaries': Call<unknown, unknown>;
  'drawing-document:delete': Call<unknown, unknown>;
  'drawing-document:claim-edit': Call<unknown, unknown>;
  'drawing-document:release-edit': Call<unknown, unknown>;
  'drawing-document:import-overlay-media': Call<unknown, unknown>;
  'drawing-document:read-overlay-media': Call<unknown, unknown>;
  'drawing-document:server-status': Call<unknown, unknown>;
  'drawing-document:server-link': Call<unknown, unknown>;
  'drawing-document:ai-draft-list': Call<unknown, unknown>;
  'drawing-document:ai-draft-claim': Call<unknown, unknown>;
  'drawing-document:ai-draft-release': Call<unknown, unknown>;
  'drawing-document:ai-draft-finish': Call<unknown, unknown>;
  'drawing-document:ai-draft-discard': Call<unknown, unknown>;
}
