import type { Call } from './form.ts';

export interface AiCalls {
  'seamless:submit': Call<unknown, unknown>;
  'seamless-pro:submit': Call<unknown, unknown>;
  'seamless-texture:submit': Call<unknown, unknown>;
  'texture:submit': Call<unknown, unknown>;
  'threed:submit': Call<unknown, unknown>;
  'tile-manager:submit': Call<unknown, unknown>;
  'bg-remove:submit': Call<unknown, unknown>;
  'text-to-image:submit': Call<unknown, unknown>;
  'magic-erase:submit': Call<unknown, unknown>;
  'render:submit': Call<unknown, unknown>;
  'detail-edit:prepare-provider-input': Call<unknown, unknown>;
  'layer:analyze': Call<unknown, unknown>;
  'layer:composite': Call<unknown, unknown>;
  'video:submit': Call<unknown, unknown>;
  'video:recover-pending': Call<unknown, unknown>;
  'upscale:submit': Call<unknown, unknown>;
  'gemini:analyze': Call<unknown, unknown>;
  'fal:sam-segment': Call<unknown, unknown>;
}
