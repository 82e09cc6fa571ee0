import type { Call } from './form.ts';

export interface LinkCalls {
  'link:fetch-preview': Call<unknown, unknown>;
  'link:open-external': Call<unknown, unknown>;
}
