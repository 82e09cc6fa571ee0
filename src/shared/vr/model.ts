/** A panorama tour as it is stored and sent: the records of a normalized `VrProject`. */
import type {
  VR_INDIVIDUAL_HOTSPOT_ICON_STYLES,
  VR_INFO_HOTSPOT_ICON_STYLES,
  VR_INFO_HOTSPOT_MEDIA_TYPES,
  VR_LINK_HOTSPOT_ICONS,
} from './constants/vrHotspotConstants.ts';
import type { VR_GLOBAL_OPTION_SET_ROLES, VR_INDIVIDUAL_HOTSPOT_KIND } from './constants/vrOptionConstants.ts';
import type { VR_PROJECT_FORM_FIELD_KEYS } from './constants/vrProjectConstants.ts';
import type {
  VR_HOTSPOT_DESIGN_KINDS,
  VR_HOTSPOT_INSTANCE_DESIGN_FIELDS,
  VR_VIEWER_CONTROL_POSITIONS,
  VR_VIEWER_FONT_FAMILIES,
  VR_VIEWER_GLOBAL_BUTTONS_STYLES,
  VR_VIEWER_MENU_ALIGNS,
  VR_VIEWER_MENU_LAYOUTS,
  VR_VIEWER_MOUSE_MODES,
  VR_VIEWER_OVERLAY_POSITION_KEYS,
} from './constants/vrViewerConstants.ts';

export interface VrProject extends VrCarriedMembers {
  settings: VrProjectSettings;
  /** Never empty; the first is the base set. */
  globalOptionSets: VrGlobalOptionSet[];
  menu: VrProjectMenu;
  notice: VrProjectNotice;
  floorplans: VrFloorplan[];
  formConfig: VrProjectFormConfig;
  /** Never empty. */
  types: VrType[];
  /** The type that the builder shows. */
  activeTypeId: string;
  /** By id. A scene's own `id` says the same, but this key counts. */
  scenes: Record<string, VrScene>;
}

/** The members that normalizing leaves as they are; only the id is sure to be there. */
export interface VrCarriedMembers {
  id: string;
  title?: string;
  schemaVersion?: number;
  createdAt?: string;
  updatedAt?: string;
  status?: string;
  publishedAt?: string | null;
  expiresAt?: string | null;
  publishUrl?: string | null;
  /** The author's order. It may name scenes that are gone and lack new ones: read it through `getProjectSceneEntries`. */
  sceneOrder?: string[];
  teamSource?: VrTeamSource;
  personalSource?: VrPersonalSource;
}

/** Binds the local copy of a tour to its copy in the cloud. Written by the main process alone. */
export interface VrSourceBinding {
  /** Of the cloud copy that the local one was last read from or saved as. */
  revision: number;
  /** SHA-256 of the content that last matched the cloud copy. */
  savedContentHash?: string;
  /** SHA-256 of the content of a save whose answer has not come yet. */
  sentContentHash?: string;
  /** Local asset id to the id in the cloud copy. */
  assetIds: Record<string, string>;
  /** Names the edit lease, so that the program gets it back after a crash. */
  sessionId?: string;
}

export interface VrTeamSource extends VrSourceBinding {
  organizationId: string;
  projectId: string;
}

export interface VrPersonalSource extends VrSourceBinding {
  userId: string;
  /** Local asset id to the SHA-256 of the uploaded bytes. */
  assetHashes: Record<string, string>;
  /** Only in answers to the builder: a running session keeps the copy in step. */
  managed?: boolean;
}

export interface VrProjectSettings {
  themeId: string;
  themeOverrides: Readonly<Record<string, unknown>>;
  icons: Readonly<Record<string, unknown>>;
  viewer: VrViewerSettings;
}

/** A version of the tour, such as one unit type of a building. */
export interface VrType {
  id: string;
  name: string;
  startSceneId: string | null;
}

export interface VrFloorplan {
  id: string;
  name: string;
  typeId: string | null;
  image: VrFloorplanImageRef;
}

export interface VrProjectMenu {
  enabled: boolean;
  showTypeSelector: boolean;
  showSceneMenu: boolean;
  links: Readonly<Record<string, unknown>>[];
}

export interface VrProjectNotice {
  enabled: boolean;
  text: string;
  /** As the editor wrote it. Clean it wherever it is drawn: tours come from backups and other people, too. */
  html: string;
}

export type VrFormFieldKey = (typeof VR_PROJECT_FORM_FIELD_KEYS)[number];

export interface VrProjectFormConfig {
  enabled: boolean;
  title: string;
  submitLabel: string;
  /** Of the floating button that opens the form. */
  fabBackgroundColor: string;
  fabTextColor: string;
  fields: Record<VrFormFieldKey, VrFormFieldConfig>;
  reservation: { enabled: boolean; dateEnabled: boolean; timeEnabled: boolean };
  consent: { purposeText: string; label: string; retentionDays: number };
}

export interface VrFormFieldConfig {
  enabled: boolean;
  required: boolean;
}

// Scenes

export interface VrScene {
  id?: string;
  name: string;
  typeId: string | null;
  group?: unknown;
  /** Repeats the picture of the base set. */
  image: VrImageRef;
  /** By id of the global option set. */
  images: Record<string, VrImageRef>;
  initialView: VrInitialView;
  viewLimits: { yaw: VrSceneYawLimits };
  individualOptions: VrIndividualOption[];
  individualHotspots: VrIndividualHotspot[];
  linkHotspots: VrLinkHotspot[];
  infoHotspots: VrInfoHotspot[];
  floorplanPos: VrSceneFloorplanPos | null;
  nadirPatch?: VrAssetRef | null;
  audioAsset?: VrAssetRef | null;
}

/** In radians. */
export interface VrInitialView {
  yaw: number;
  pitch: number;
  fov: number;
}

/** In radians; the view turns from the left limit in the direction of growing yaw. */
export interface VrSceneYawLimits {
  enabled: boolean;
  leftYaw: number | null;
  rightYaw: number | null;
}

export interface VrSceneFloorplanPos {
  floorplanId: string;
  x: number;
  y: number;
  headingOffset: number;
}

export type VrGlobalOptionSetRole = (typeof VR_GLOBAL_OPTION_SET_ROLES)[number];

/** A version in which every scene can be shown. */
export interface VrGlobalOptionSet {
  id: string;
  name: string;
  role: VrGlobalOptionSetRole;
}

export interface VrDroppedGlobalOptionSet {
  id: string | null;
  name: string;
  role: VrGlobalOptionSetRole;
  reason: 'max_global_group_sets' | 'max_global_toggle_sets';
}

/** Another panorama of one scene, chosen through an individual hotspot. */
export interface VrIndividualOption {
  id: string;
  name: string;
  image: VrImageRef | null;
}

// Assets

/** What names an asset anywhere in a tour. */
export interface VrAssetRef {
  assetId: string | null;
  fileName?: string | null;
  width?: number | null;
  height?: number | null;
  ext?: string;
  extension?: string;
  mimeType?: string | null;
}

export interface VrFloorplanImageRef extends VrAssetRef {
  assetId: string;
  fileName: string | null;
  width: number | null;
  height: number | null;
  mimeType?: string;
}

export interface VrMediaAssetRef extends VrAssetRef {
  assetId: string;
  fileName: string | null;
  mimeType: string | null;
  width: number | null;
  height: number | null;
}

export interface VrImageLeafRef extends VrAssetRef {
  fileName: string | null;
  width: number | null;
  height: number | null;
  mimeType?: string;
  bytes?: number;
  sha256?: string;
  sourceSha256?: string;
  variantRole?: string;
  policyVersion?: number;
}

/** The picture that is shown, with the imported file and the sizes made of it. Without `assetId` there is none. */
export interface VrImageRef extends VrImageLeafRef {
  thumbnail?: VrImageLeafRef;
  source?: VrImageLeafRef;
  variants?: { high?: VrImageLeafRef; standard?: VrImageLeafRef };
  variantPolicyVersion?: number;
  originalWidth?: number;
  originalHeight?: number;
  downscaled?: true;
}

// Hotspots

interface VrHotspot extends VrHotspotDesignOverrides {
  id: string;
  yaw: number;
  pitch: number;
  rotationDeg: number;
  showLabel: boolean;
}

export type VrLinkHotspotIcon = (typeof VR_LINK_HOTSPOT_ICONS)[number];
export type VrInfoHotspotIconStyle = (typeof VR_INFO_HOTSPOT_ICON_STYLES)[number];
export type VrInfoHotspotMediaType = (typeof VR_INFO_HOTSPOT_MEDIA_TYPES)[number];
export type VrIndividualHotspotIconStyle = (typeof VR_INDIVIDUAL_HOTSPOT_ICON_STYLES)[number];

export interface VrLinkHotspot extends VrHotspot {
  /** A scene of the same type. */
  target: string | null;
  icon: VrLinkHotspotIcon;
  photoPreview: boolean;
  label: string;
}

export interface VrInfoHotspot extends VrHotspot {
  iconStyle: VrInfoHotspotIconStyle;
  mediaType: VrInfoHotspotMediaType;
  title: string;
  description: string;
  image: VrMediaAssetRef | null;
  video: VrMediaAssetRef | null;
}

export interface VrIndividualHotspot extends VrHotspot {
  kind: typeof VR_INDIVIDUAL_HOTSPOT_KIND;
  individualOptionId: string | null;
  iconStyle: VrIndividualHotspotIconStyle;
  name: string;
}

export type VrHotspotDesignKind = (typeof VR_HOTSPOT_DESIGN_KINDS)[number];
export type VrHotspotDesignField = (typeof VR_HOTSPOT_INSTANCE_DESIGN_FIELDS)[number];

export interface VrHotspotDesign {
  iconColor: string;
  iconScale: number;
  iconStrokeScale: number;
  labelScale: number;
  labelTextScale: number;
  labelBgColor: string;
  labelTextColor: string;
  /** These two belong to the links. */
  iconBgColor?: string;
  iconBgEnabled?: boolean;
}

/** What one hotspot sets for itself, laid over the design of its kind. */
export type VrHotspotDesignOverrides = Partial<Pick<VrHotspotDesign, VrHotspotDesignField>>;

/** A stored field that normalizing removes. */
export interface VrHotspotDesignDrop {
  sceneId: string;
  hotspotKind: VrHotspotDesignKind;
  hotspotId: string | null;
  hotspotIndex: number;
  field: VrHotspotDesignField;
  reason: 'hotspot_instance_design_invalid';
}

// Viewer

export type VrOverlayKey = (typeof VR_VIEWER_OVERLAY_POSITION_KEYS)[number];
export type VrControlPosition = (typeof VR_VIEWER_CONTROL_POSITIONS)[number];
export type VrButtonsStyle = (typeof VR_VIEWER_GLOBAL_BUTTONS_STYLES)[number];
export type VrFontFamily = (typeof VR_VIEWER_FONT_FAMILIES)[number];
export type VrMenuLayout = (typeof VR_VIEWER_MENU_LAYOUTS)[number];
export type VrMenuAlign = (typeof VR_VIEWER_MENU_ALIGNS)[number];

/** Shares of the view's width and height. */
export interface VrOverlayPosition {
  x: number;
  y: number;
}

export interface VrViewerSettings {
  viewerTitle: string;
  startPageEnabled: boolean;
  mouseViewMode: (typeof VR_VIEWER_MOUSE_MODES)[number];
  autorotate: boolean;
  introAnimation: boolean;
  showViewControls: boolean;
  showFullscreen: boolean;
  autorotateSpeed: number;
  overlayPositions: Record<VrOverlayKey, VrOverlayPosition>;
  design: VrViewerDesign;
  minimapEnabled: boolean;
}

export interface VrViewerDesign {
  fontFamily: VrFontFamily;
  controls: VrControlsDesign;
  minimap: VrMinimapDesign;
  notice: VrNoticeDesign;
  groupButtons: VrButtonDesign;
  toggleButtons: VrButtonDesign;
  menu: VrMenuDesign;
  hotspots: Record<VrHotspotDesignKind, VrHotspotDesign>;
}

export interface VrControlsDesign {
  iconScale: number;
  iconColor: string;
  buttonScale: number;
}

export interface VrMinimapDesign {
  titleScale: number;
  mapScale: number;
  bgColor: string;
  baseColor: string;
  pointColor: string;
  pointerScale: number;
}

export interface VrNoticeDesign {
  bgColor: string;
  textColor: string;
  scale: number;
}

export interface VrButtonDesign {
  style: VrButtonsStyle;
  buttonScale: number;
  textScale: number;
  bgColor: string;
  textColor: string;
}

export interface VrMenuDesign {
  layout: VrMenuLayout;
  align: VrMenuAlign;
  scale: number;
  textScale: number;
  barBgColor: string;
  panelColor: string;
  textColor: string;
  showDividers: boolean;
}

// Public form

export interface VrPublicProjectConfig extends Omit<VrProject, 'scenes' | 'teamSource' | 'personalSource'> {
  scenes: Record<string, VrPublicScene>;
}

export interface VrPublicScene extends Omit<VrScene, 'image' | 'images' | 'individualOptions'> {
  image: VrPublicImageRef | null;
  images: Record<string, VrPublicImageRef>;
  individualOptions: (Omit<VrIndividualOption, 'image'> & { image: VrPublicImageRef | null })[];
}

/** Only what a visitor sees. */
export interface VrPublicImageRef extends VrAssetRef {
  assetId: string;
  thumbnail?: VrPublicImageRef;
}
