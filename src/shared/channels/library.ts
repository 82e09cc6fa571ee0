import type { Call } from './form.ts';

export interface LibraryCalls {
  'open-library-window': Call<unknown, unknown>;
  'library:get-all': Call<unknown, unknown>;
  'library:list-folders': Call<unknown, unknown>;
  'library:list-items': Call<unknown, unknown>;
  'library:item-counts': Call<unknown, unknown>;
  'library:save-item': Call<unknown, unknown>;
  'library:add-folder': Call<unknown, unknown>;
  'library:rename-folder': Call<unknown, unknown>;
  'library:rename-item': Call<unknown, unknown>;
  'library:delete-folder': Call<unknown, unknown>;
  'library:delete-item': Call<unknown, unknown>;
  'library:move-item': Call<unknown, unknown>;
  'library:send-to-board': Call<unknown, unknown>;
  'library:write-temp-glb': Call<unknown, unknown>;
  'library:set-favorite': Call<unknown, unknown>;
  'library:read-thumb': Call<unknown, unknown>;
  'library:get-asset-path': Call<unknown, unknown>;
  'library:read-asset': Call<unknown, unknown>;
  'library:export-item': Call<unknown, unknown>;
  'library:scan-broken-items': Call<unknown, unknown>;
  'library:download-online-item': Call<unknown, unknown>;
  'library:open-project': Call<unknown, unknown>;
  'library:open-page-document': Call<unknown, unknown>;
  'library:page-document-ready': Call<unknown, unknown>;
  'library:open-slide-document': Call<unknown, unknown>;
  'library:project-catalog': Call<unknown, unknown>;
  'library:take-pending-tab': Call<unknown, unknown>;
}

export interface LibraryMessages {
  'library:add-to-canvas-result': unknown;
  'library:project-catalog-reply': unknown;
}

export interface LibraryEvents {
  'library:data-changed': unknown;
  'library:add-to-canvas': unknown;
  'library:add-to-canvas-result': unknown;
  'library:open-project-request': unknown;
  'library:page-document-action': unknown;
  'library:project-catalog-request': unknown;
  'library:select-tab': unknown;
}
