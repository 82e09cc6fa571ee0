import type { Call } from './form.ts';

export interface ClipboardCalls {
  'clipboard:read-image': Call<unknown, unknown>;
  'clipboard:write-image-url': Call<unknown, unknown>;
  'clipboard:write-image': Call<unknown, unknown>;
}
