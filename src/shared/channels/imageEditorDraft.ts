import type { Call } from './form.ts';

export interface ImageEditorDraftCalls {
  'image-editor-draft:write': Call<unknown, unknown>;
  'image-editor-draft:list': Call<unknown, unknown>;
  'image-editor-draft:read': Call<unknown, unknown>;
  'image-editor-draft:read-file': Call<unknown, unknown>;
  'image-editor-draft:discard': Call<unknown, unknown>;
  'image-editor-draft:note-unattached': Call<unknown, unknown>;
  'image-editor-draft:settle-unattached': Call<unknown, unknown>;
  'image-editor-draft:take-unattached': Call<unknown, unknown>;
  'image-editor-draft:sweep-team': Call<unknown, unknown>;
}
