import type { Unbuilt } from './form.ts';

export interface ClipboardCalls {
  'clipboard:read-image': Unbuilt;
  'clipboard:write-image-url': Unbuilt;
  'clipboard:write-image': Unbuilt;
}
