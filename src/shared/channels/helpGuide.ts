import type { Unbuilt } from './form.ts';

export interface HelpGuideCalls {
  'help-guide:get': Unbuilt;
  'help-guide:save': Unbuilt;
}
