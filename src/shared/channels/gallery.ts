import type { Call } from './form.ts';

export interface GalleryCalls {
  'gallery:availability': Call<unknown, unknown>;
  'gallery:history-status': Call<unknown, unknown>;
  'gallery:submit': Call<unknown, unknown>;
  'gallery:withdraw': Call<unknown, unknown>;
  'gallery:list-own': Call<unknown, unknown>;
  'gallery:media': Call<unknown, unknown>;
  'gallery:public-list': Call<unknown, unknown>;
  'gallery:public-detail': Call<unknown, unknown>;
  'gallery:like': Call<unknown, unknown>;
}
