/** The types of a normalized panorama tour, as it is stored and sent. */
import type { TourId } from '../ids.ts';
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

export interface VrProject extends VrUnchangedFields {
  settings: VrProjectSettings;
  /** Never empty. The first one is the base set. */
  globalOptionSets: VrGlobalOptionSet[];
  menu: VrProjectMenu;
  notice: VrProjectNotice;
  floorplans: VrFloorplan[];
  formConfig: VrProjectFormConfig;
  /** Never empty. */
  types: VrType[];
  /** The type that is open in the builder. */
  activeTypeId: string;
  /** Keyed by scene id. If the `id` of a scene differs, the key is used. */
  scenes: Record<string, VrScene>;
}

/** Fields that aren't changed by normalization. Only the id is always set. */
export interface VrUnchangedFields {
  id: TourId;
  title?: string;
  schemaVersion?: number;
  createdAt?: string;
  updatedAt?: string;
  status?: string;
  publishedAt?: string | null;
  expiresAt?: string | null;
  publishUrl?: string | null;
  /**
   * The order that the author has chosen. It can contain deleted scenes and lack new ones, so use
   * `getProjectSceneEntries` to read it.
   */
  sceneOrder?: string[];
  teamSource?: VrTeamSource;
  personalSource?: VrPersonalSource;
}

/** Links the local copy of a tour to its cloud copy. Only the main process changes it. */
export interface VrSourceBinding {
  /** The revision of the cloud copy that was last loaded or saved. */
  revision: number;
  /** The SHA-256 hash of the content when it last matched the cloud copy. */
  savedContentHash?: string;
  /** The SHA-256 hash of content that was sent but not yet confirmed. */
  sentContentHash?: string;
  /** Maps local asset ids to those in the cloud copy. */
  assetIds: Record<string, string>;
  /** Identifies the edit lease, so that the program can continue it after a crash. */
  sessionId?: string;
}

export interface VrTeamSource extends VrSourceBinding {
  organizationId: string;
  projectId: TourId;
}

export interface VrPersonalSource extends VrSourceBinding {
  userId: string;
  /** Maps local asset ids to the SHA-256 hashes of the uploaded files. */
  assetHashes: Record<string, string>;
  /** Only set in responses to the builder. True if the copy is being synced automatically. */
  managed?: boolean;
}

export interface VrProjectSettings {
  themeId: string;
  themeOverrides: Readonly<Record<string, unknown>>;
  icons: Readonly<Record<string, unknown>>;
  viewer: VrViewerSettings;
}

/** A part of the tour, such as one apartment type of a building. */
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
  /** HTML from the editor. Sanitize it before showing it, because tours can come from backups or other people. */
  html: string;
}

export type VrFormFieldKey = (typeof VR_PROJECT_FORM_FIELD_KEYS)[number];

export interface VrProjectFormConfig {
  enabled: boolean;
  title: string;
  submitLabel: string;
  /** The color of the floating button that opens the form. */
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
  /** The image that is shown first: that of `defaultSetId`, or of the base set. */
  image: VrImageRef;
  /** Keyed by the id of the global option set. */
  images: Record<string, VrImageRef>;
  /** Only set if it isn't the base set, as in scenes that were added from another tour. */
  defaultSetId?: string | undefined;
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

/** In radians. The allowed range goes from the left limit in the direction of increasing yaw. */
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

/** A version in which all scenes can be shown. */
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

/** An alternative panorama of one scene, which visitors select with a hotspot. */
export interface VrIndividualOption {
  id: string;
  name: string;
  image: VrImageRef | null;
}

// Assets

/** A reference to an asset. */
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

/** The displayed image, with the imported file and its other sizes. If `assetId` is null, there is no image. */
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
  /** The id of a scene with the same type. */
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
  /** These two fields are only used for links. */
  iconBgColor?: string;
  iconBgEnabled?: boolean;
}

/** The design fields that a single hotspot overrides. */
export type VrHotspotDesignOverrides = Partial<Pick<VrHotspotDesign, VrHotspotDesignField>>;

/** A stored field that is removed by normalization. */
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

/** Fractions of the view's width and height. */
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

// Public version

export interface VrPublicProjectConfig extends Omit<VrProject, 'scenes' | 'teamSource' | 'personalSource'> {
  scenes: Record<string, VrPublicScene>;
}

export interface VrPublicScene extends Omit<VrScene, 'image' | 'images' | 'individualOptions'> {
  image: VrPublicImageRef | null;
  images: Record<string, VrPublicImageRef>;
  individualOptions: (Omit<VrIndividualOption, 'image'> & { image: VrPublicImageRef | null })[];
}

/** Contains only fields that visitors need. */
export interface VrPublicImageRef extends VrAssetRef {
  assetId: string;
  thumbnail?: VrPublicImageRef;
}
