/** What the program and the server agree on about the cloud copies of tours ("sources"). */

export type VrSourceFamily = 'team' | 'personal';

/** The files of a source have a route of their own: the same address with "/assets". */
export const VR_SOURCE_ROUTES: Readonly<Record<VrSourceFamily, string>> = Object.freeze({
  team: '/api/vr/team/source',
  personal: '/api/vr/personal/source',
});

export const MAX_SOURCE_ASSET_BYTES = 512 * 1024 * 1024;
/** Files whose addresses are asked for at once. */
export const MAX_SOURCE_ASSETS_PER_READ = 32;
export const SOURCE_PROJECT_ID = /^vr_project_[\w-]+$/;
export const SOURCE_ASSET_ID = /^vr_asset_[\w-]+$/;
export const SOURCE_FILE_EXTENSION = /^[a-z0-9]{1,10}$/;
