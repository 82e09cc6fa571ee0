import type { Unbuilt } from './form.ts';

export interface ThreedCalls {
  'download-plugin': Unbuilt;
  'download-to-temp': Unbuilt;
  'save-glb-local': Unbuilt;
  'delete-glb-local': Unbuilt;
  'get-glb-local-path': Unbuilt;
  'convert-and-save': Unbuilt;
  'check-converted': Unbuilt;
  'threed:resolve-model-asset': Unbuilt;
  'check-sketchup': Unbuilt;
  'send-to-sketchup': Unbuilt;
  'threed:server-status': Unbuilt;
}
