import type { Unbuilt } from './form.ts';

export interface OnlineLibraryCalls {
  'online-library:favorites-list': Unbuilt;
  'online-library:favorites-set': Unbuilt;
  'online-library:favorites-import': Unbuilt;
  'online-library:browse': Unbuilt;
  'online-library:list-folders': Unbuilt;
  'online-library:list-items': Unbuilt;
  'online-library:item-counts': Unbuilt;
  'online-library:detail': Unbuilt;
  'online-library:manifest': Unbuilt;
  'online-library:cache-media': Unbuilt;
  'online-library:request-copy-to-board': Unbuilt;
  'online-library:copy-to-board': Unbuilt;
  'online-library:materialize-reference': Unbuilt;
  'online-library:download-file': Unbuilt;
}

export interface OnlineLibraryEvents {
  'online-library:favorites-changed': unknown;
  'online-library:add-to-canvas': unknown;
}
