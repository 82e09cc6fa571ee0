/** Exports everything that is needed to work with tours. */
export * from './constants/vrFloorplanConstants.ts';
export * from './constants/vrHotspotConstants.ts';
export * from './constants/vrOptionConstants.ts';
export * from './constants/vrProjectConstants.ts';
export * from './constants/vrViewerConstants.ts';
export { normalizeVrFloorplans } from './floorplans.ts';
export { normalizeVrProjectFormConfig } from './leadForm.ts';
export { normalizeVrProjectMenu, normalizeVrProjectNotice } from './menuAndNotice.ts';
export type * from './model.ts';
export { normalizeVrGlobalOptionSetsWithReport } from './optionSets.ts';
export {
  createVrGlobalOptionSet,
  createVrIndividualOption,
  getBaseGlobalSetId,
  getDefaultSetId,
} from './options.ts';
export {
  createEmptyVrProject,
  DEFAULT_PROJECT_TITLE,
  getActiveTypeId,
  getDefaultTypeId,
  normalizeVrProject,
  normalizeVrProjectWithReport,
  resolveVrProjectStartSceneId,
  SCHEMA_VERSION,
  touchVrProject,
} from './project.ts';
export { createPublicVrProjectConfig, createPublicVrSceneImageRef } from './publicForm.ts';
export {
  createVrScene,
  DEFAULT_SCENE_NAME,
  normalizeVrInitialView,
  normalizeVrSceneFloorplanPos,
  VR_DEFAULT_FOV,
  VR_DEFAULT_INITIAL_VIEW,
} from './scenes.ts';
export {
  createDefaultType,
  DEFAULT_TYPE_NAME,
  normalizeVrProjectStartSceneId,
  normalizeVrTypeStartSceneId,
  normalizeVrTypes,
} from './types.ts';
export {
  darkenColor,
  getVrPointContrastTextColor,
  normalizeViewerHexColor,
} from './viewer/fieldRules.ts';
export {
  normalizeVrHotspotDesignSettings,
  normalizeVrHotspotIconBgColor,
  normalizeVrHotspotIconColor,
  normalizeVrHotspotIconScale,
  normalizeVrHotspotIconStrokeScale,
  normalizeVrHotspotInstanceDesignField,
  normalizeVrHotspotInstanceDesignFields,
  normalizeVrHotspotLabelBgColor,
  normalizeVrHotspotLabelScale,
  normalizeVrHotspotLabelTextColor,
  normalizeVrHotspotLabelTextScale,
  normalizeVrHotspotShowLabel,
  normalizeVrHotspotsDesignSettings,
} from './viewer/hotspotDesign.ts';
export * from './viewer/viewerDesign.ts';
export * from './viewer/vrViewerSettingsNormalizer.ts';
export {
  createVrIndividualHotspot,
  createVrInfoHotspot,
  createVrLinkHotspot,
  normalizeIndividualHotspotIconStyle,
  normalizeInfoHotspotIconStyle,
  normalizeInfoHotspotMediaType,
  normalizeLinkHotspotIcon,
  normalizeRotationDeg,
  normalizeVrLinkHotspotPhotoPreview,
} from './vrHotspotFactory.ts';
export { normalizeSceneYawLimits } from './vrSceneYawLimits.ts';
