import type { Call } from './form.ts';

export interface ClipboardCalls {
  /** Returns null if the clipboard contains no image. */
  'clipboard:read-image': Call<void, { base64: string; mime: 'image/png' } | null>;
  'clipboard:write-image-url': Call<{ url: string }, { success: true; mimeType: string; sizeBytes: number }>;
  'clipboard:write-image': Call<{ dataUrl: string }, { success: true }>;
}
