import type { Unbuilt } from './form.ts';

export interface ImageEditorDraftCalls {
  'image-editor-draft:write': Unbuilt;
  'image-editor-draft:list': Unbuilt;
  'image-editor-draft:read': Unbuilt;
  'image-editor-draft:read-file': Unbuilt;
  'image-editor-draft:discard': Unbuilt;
  'image-editor-draft:note-unattached': Unbuilt;
  'image-editor-draft:settle-unattached': Unbuilt;
  'image-editor-draft:take-unattached': Unbuilt;
  'image-editor-draft:sweep-team': Unbuilt;
}
