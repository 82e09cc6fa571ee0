import type { Call } from './form.ts';

export interface HelpGuideCalls {
  'help-guide:get': Call<unknown, unknown>;
  'help-guide:save': Call<unknown, unknown>;
}
