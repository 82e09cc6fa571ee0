import type { Call } from './form.ts';

export interface BgRemoverCalls {
  'bg-remover:load-model': Call<unknown, unknown>;
}
