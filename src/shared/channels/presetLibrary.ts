import type { Call } from './form.ts';

export interface PresetLibraryCalls {
  'preset-library:list-for-page': Call<unknown, unknown>;
  'preset-library:list-all': Call<unknown, unknown>;
  'preset-library:detail': Call<unknown, unknown>;
}
