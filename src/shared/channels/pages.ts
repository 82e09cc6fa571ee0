import type { Unbuilt } from './form.ts';

export interface PagesCalls {
  'pages:upload-image': Unbuilt;
  'pages:list': Unbuilt;
  'pages:list-recent': Unbuilt;
  'pages:create': Unbuilt;
  'pages:rename': Unbuilt;
  'pages:update-icon': Unbuilt;
  'pages:reorder': Unbuilt;
  'pages:soft-delete': Unbuilt;
  'pages:get': Unbuilt;
  'pages:update-content': Unbuilt;
  'pages:acquire-edit': Unbuilt;
  'pages:renew-edit': Unbuilt;
  'pages:release-edit': Unbuilt;
  'pages:edit-status': Unbuilt;
  'pages:note-card-pending': Unbuilt;
  'pages:note-card-mark-placed': Unbuilt;
  'pages:mobile-photo-pending': Unbuilt;
  'pages:mobile-photo-mark-placed': Unbuilt;
  'pages:get-business-profile': Unbuilt;
  'pages:save-business-profile': Unbuilt;
}
