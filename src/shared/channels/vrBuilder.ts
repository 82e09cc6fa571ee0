import type { Call } from './form.ts';

export interface VrBuilderCalls {
  'vr-builder:open-window': Call<unknown, unknown>;
  'vr-builder:create-project': Call<unknown, unknown>;
  'vr-builder:load-project': Call<unknown, unknown>;
  'vr-builder:save-config': Call<unknown, unknown>;
  'vr-builder:team-source': Call<unknown, unknown>;
  'vr-builder:list-projects': Call<unknown, unknown>;
  'vr-builder:delete-project': Call<unknown, unknown>;
  'vr-builder:duplicate-project': Call<unknown, unknown>;
  'vr-builder:import-panorama': Call<unknown, unknown>;
  'vr-builder:import-project-as-type': Call<unknown, unknown>;
  'vr-builder:import-media': Call<unknown, unknown>;
  'vr-builder:export-zip': Call<unknown, unknown>;
  'vr-builder:export-vrproj': Call<unknown, unknown>;
  'vr-builder:import-vrproj': Call<unknown, unknown>;
  'vr-builder:get-asset-url': Call<unknown, unknown>;
  'vr-builder:publish-v2-capability': Call<unknown, unknown>;
  'vr-builder:publish-v2-start': Call<unknown, unknown>;
  'vr-builder:publish-v2-cancel': Call<unknown, unknown>;
  'vr-builder:publish-v2-recover': Call<unknown, unknown>;
  'vr-builder:publish-v2-list': Call<unknown, unknown>;
  'vr-builder:publish-v2-status': Call<unknown, unknown>;
  'vr-builder:publish-v2-slug': Call<unknown, unknown>;
  'vr-builder:publish-v2-report-password': Call<unknown, unknown>;
  'vr-builder:publish-v2-report-access-code': Call<unknown, unknown>;
  'vr-builder:publish-v2-visibility': Call<unknown, unknown>;
  'vr-builder:publish-v2-report-disable': Call<unknown, unknown>;
  'vr-builder:publish-v2-report-stats-reset': Call<unknown, unknown>;
}

export interface VrBuilderMessages {
  'vr-builder:flush-autosave-response': unknown;
}

export interface VrBuilderEvents {
  'vr-builder:publish-v2-progress': unknown;
  'vr-builder:flush-autosave-request': unknown;
}
