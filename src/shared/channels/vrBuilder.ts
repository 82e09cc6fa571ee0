import type { Unbuilt } from './form.ts';

export interface VrBuilderCalls {
  'vr-builder:open-window': Unbuilt;
  'vr-builder:create-project': Unbuilt;
  'vr-builder:load-project': Unbuilt;
  'vr-builder:save-config': Unbuilt;
  'vr-builder:team-source': Unbuilt;
  'vr-builder:list-projects': Unbuilt;
  'vr-builder:delete-project': Unbuilt;
  'vr-builder:duplicate-project': Unbuilt;
  'vr-builder:import-panorama': Unbuilt;
  'vr-builder:import-project-as-type': Unbuilt;
  'vr-builder:import-media': Unbuilt;
  'vr-builder:export-zip': Unbuilt;
  'vr-builder:export-vrproj': Unbuilt;
  'vr-builder:import-vrproj': Unbuilt;
  'vr-builder:get-asset-url': Unbuilt;
  'vr-builder:publish-v2-capability': Unbuilt;
  'vr-builder:publish-v2-start': Unbuilt;
  'vr-builder:publish-v2-cancel': Unbuilt;
  'vr-builder:publish-v2-recover': Unbuilt;
  'vr-builder:publish-v2-list': Unbuilt;
  'vr-builder:publish-v2-status': Unbuilt;
  'vr-builder:publish-v2-slug': Unbuilt;
  'vr-builder:publish-v2-report-password': Unbuilt;
  'vr-builder:publish-v2-report-access-code': Unbuilt;
  'vr-builder:publish-v2-visibility': Unbuilt;
  'vr-builder:publish-v2-report-disable': Unbuilt;
  'vr-builder:publish-v2-report-stats-reset': Unbuilt;
}

export interface VrBuilderMessages {
  'vr-builder:flush-autosave-response': { requestId: string; success: boolean; error?: string };
}

export interface VrBuilderEvents {
  'vr-builder:publish-v2-progress': unknown;
  'vr-builder:flush-autosave-request': { requestId: string; reason: 'before-quit' };
}
