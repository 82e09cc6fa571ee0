import type { Call } from './form.ts';

export interface ThreedCalls {
  'download-plugin': Call<unknown, unknown>;
  'download-to-temp': Call<unknown, unknown>;
  'save-glb-local': Call<unknown, unknown>;
  'delete-glb-local': Call<unknown, unknown>;
  'get-glb-local-path': Call<unknown, unknown>;
  'convert-and-save': Call<unknown, unknown>;
  'check-converted': Call<unknown, unknown>;
  'threed:resolve-model-asset': Call<unknown, unknown>;
  'check-sketchup': Call<unknown, unknown>;
  'send-to-sketchup': Call<unknown, unknown>;
  'threed:server-status': Call<unknown, unknown>;
}
