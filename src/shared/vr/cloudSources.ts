/** Constants for the cloud copies of tours ("sources"), shared by the program and the server. */

export type VrSourceFamily = 'team' | 'personal';

/** The routes for the files of a source have the same address with "/assets". */
export const VR_SOURCE_ROUTES: Readonly<Record<VrSourceFamily, string>> = Object.freeze({
  team: '/api/vr/team/source',
  personal: '/api/vr/personal/source',
});

/** The maximum number of files whose addresses can be requested at once. */
export const MAX_SOURCE_ASSETS_PER_READ = 32;
export const SOURCE_PROJECT_ID = /^vr_project_[\w-]+$/;
export const SOURCE_ASSET_ID = /^vr_asset_[\w-]+$/;
export const SOURCE_FILE_EXTENSION = /^[a-z0-9]{1,10}$/;
