import type { Call } from './form.ts';

export interface WindowCalls {
  'window-minimize': Call<unknown, unknown>;
  'window-maximize': Call<unknown, unknown>;
  'window-close': Call<unknown, unknown>;
  'window:native-close-response': Call<unknown, unknown>;
  'window:force-preserve-response': Call<unknown, unknown>;
  'window-set-theme': Call<unknown, unknown>;
}

export interface WindowMessages {
  'library-window-minimize': unknown;
  'library-window-close': unknown;
}

export interface WindowEvents {
  'window:native-close-request': unknown;
  'window:force-preserve-request': unknown;
}
