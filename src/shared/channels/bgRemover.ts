import type { Unbuilt } from './form.ts';

export interface BgRemoverCalls {
  'bg-remover:load-model': Unbuilt;
}
