import type { Unbuilt } from './form.ts';

export interface Furniture3dCalls {
  'furniture-3d:manifest': Unbuilt;
  'furniture-3d:read-model': Unbuilt;
}
