import type { Call } from './form.ts';

export interface AppCalls {
  'app:get-version': Call<unknown, unknown>;
  'app:open-third-party-notices': Call<unknown, unknown>;
  'app:get-startup-navigation': Call<unknown, unknown>;
  'app:renderer-ui-ready': Call<unknown, unknown>;
  'app:startup-mark': Call<unknown, unknown>;
  'app:update-state-get': Call<unknown, unknown>;
  'app:update-restart': Call<unknown, unknown>;
}

export interface AppEvents {
  'app:update-state-changed': unknown;
}
