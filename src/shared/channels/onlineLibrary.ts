import type { Call } from './form.ts';

export interface OnlineLibraryCalls {
  'online-library:favorites-list': Call<unknown, unknown>;
  'online-library:favorites-set': Call<unknown, unknown>;
  'online-library:favorites-import': Call<unknown, unknown>;
  'online-library:browse': Call<unknown, unknown>;
  'online-library:list-folders': Call<unknown, unknown>;
  'online-library:list-items': Call<unknown, unknown>;
  'online-library:item-counts': Call<unknown, unknown>;
  'online-library:detail': Call<unknown, unknown>;
  'online-library:manifest': Call<unknown, unknown>;
  'online-library:cache-media': Call<unknown, unknown>;
  'online-library:request-copy-to-board': Call<unknown, unknown>;
  'online-library:copy-to-board': Call<unknown, unknown>;
  'online-library:materialize-reference': Call<unknown, unknown>;
  'online-library:download-file': Call<unknown, unknown>;
}

export interface OnlineLibraryEvents {
  'online-library:favorites-changed': unknown;
  'online-library:add-to-canvas': unknown;
}
