import type { Unbuilt } from './form.ts';

export interface LinkCalls {
  'link:fetch-preview': Unbuilt;
  'link:open-external': Unbuilt;
}
