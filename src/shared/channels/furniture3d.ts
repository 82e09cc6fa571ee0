import type { Call } from './form.ts';

export interface Furniture3dCalls {
  'furniture-3d:manifest': Call<unknown, unknown>;
  'furniture-3d:read-model': Call<unknown, unknown>;
}
