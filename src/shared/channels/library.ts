import type { Unbuilt } from './form.ts';

export interface LibraryCalls {
  'open-library-window': Unbuilt;
  'library:get-all': Unbuilt;
  'library:list-folders': Unbuilt;
  'library:list-items': Unbuilt;
  'library:item-counts': Unbuilt;
  'library:save-item': Unbuilt;
  'library:add-folder': Unbuilt;
  'library:rename-folder': Unbuilt;
  'library:rename-item': Unbuilt;
  'library:delete-folder': Unbuilt;
  'library:delete-item': Unbuilt;
  'library:move-item': Unbuilt;
  'library:send-to-board': Unbuilt;
  'library:write-temp-glb': Unbuilt;
  'library:set-favorite': Unbuilt;
  'library:read-thumb': Unbuilt;
  'library:get-asset-path': Unbuilt;
  'library:read-asset': Unbuilt;
  'library:export-item': Unbuilt;
  'library:scan-broken-items': Unbuilt;
  'library:download-online-item': Unbuilt;
  'library:open-project': Unbuilt;
  'library:open-page-document': Unbuilt;
  'library:page-document-ready': Unbuilt;
  'library:open-slide-document': Unbuilt;
  'library:project-catalog': Unbuilt;
  'library:take-pending-tab': Unbuilt;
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
