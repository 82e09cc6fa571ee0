import type { Unbuilt } from './form.ts';

export interface AiCalls {
  'seamless:submit': Unbuilt;
  'seamless-pro:submit': Unbuilt;
  'seamless-texture:submit': Unbuilt;
  'texture:submit': Unbuilt;
  'threed:submit': Unbuilt;
  'tile-manager:submit': Unbuilt;
  'bg-remove:submit': Unbuilt;
  'text-to-image:submit': Unbuilt;
  'magic-erase:submit': Unbuilt;
  'render:submit': Unbuilt;
  'detail-edit:prepare-provider-input': Unbuilt;
  'layer:analyze': Unbuilt;
  'layer:composite': Unbuilt;
  'video:submit': Unbuilt;
  'video:recover-pending': Unbuilt;
  'upscale:submit': Unbuilt;
  'gemini:analyze': Unbuilt;
  'fal:sam-segment': Unbuilt;
}
