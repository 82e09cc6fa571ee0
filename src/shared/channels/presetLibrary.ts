import type { Unbuilt } from './form.ts';

export interface PresetLibraryCalls {
  'preset-library:list-for-page': Unbuilt;
  'preset-library:list-all': Unbuilt;
  'preset-library:detail': Unbuilt;
}
