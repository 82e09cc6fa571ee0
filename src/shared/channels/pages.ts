import type { Call } from './form.ts';

export interface PagesCalls {
  'pages:upload-image': Call<unknown, unknown>;
  'pages:list': Call<unknown, unknown>;
  'pages:list-recent': Call<unknown, unknown>;
  'pages:create': Call<unknown, unknown>;
  'pages:rename': Call<unknown, unknown>;
  'pages:update-icon': Call<unknown, unknown>;
  'pages:reorder': Call<unknown, unknown>;
  'pages:soft-delete': Call<unknown, unknown>;
  'pages:get': Call<unknown, unknown>;
  'pages:update-content': Call<unknown, unknown>;
  'pages:acquire-edit': Call<unknown, unknown>;
  'pages:renew-edit': Call<unknown, unknown>;
  'pages:release-edit': Call<unknown, unknown>;
  'pages:edit-status': Call<unknown, unknown>;
  'pages:note-card-pending': Call<unknown, unknown>;
  'pages:note-card-mark-placed': Call<unknown, unknown>;
  'pages:mobile-photo-pending': Call<unknown, unknown>;
  'pages:mobile-photo-mark-placed': Call<unknown, unknown>;
  'pages:get-business-profile': Call<unknown, unknown>;
  'pages:save-business-profile': Call<unknown, unknown>;
}
