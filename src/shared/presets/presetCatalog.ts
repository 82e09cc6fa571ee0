/** The styles and recipes of the preset catalog, as the pages receive them. */

/** The "result" and "source" images are URLs that a page can show. All fields also exist in snake_case. */
export interface PresetCategory {
  id: string;
  type: PresetType;
  name: string;
  nameI18n: Translations | null;
  domain: unknown;
  sortOrder: number;
}

/** 1: text to image, 2: image editing, 3: videos. */
export type PresetType = 1 | 2 | 3;

export interface Translations {
  ko?: string;
  en?: string;
}

export interface PresetSummary {
  id: string;
  type: PresetType;
  categoryId: string;
  title: string;
  titleI18n: Translations | null;
  sortOrder: number;
  isActive: true;
  category: PresetCategory;
  /** The image before the edit. */
  sourceAssetId?: string | null;
  previewAssetId?: string | null;
  /** The image after the edit. */
  previewUrl?: string;
  resultAssetId?: string | null;
  endPreviewAssetId?: string | null;
  endPreviewUrl?: string;
}

export interface PresetDetail extends PresetSummary {
  description: string | null;
  descriptionI18n: Translations | null;
  promptText: string;
  promptNote: string | null;
  promptNoteI18n: Translations | null;
  endAssetId: string | null;
  endUrl: string | null;
  recommendedModel: string | null;
  createdAt: string;
  updatedAt: string;
}

export interface PresetGroup {
  category: PresetCategory;
  presets: readonly PresetSummary[];
}

export interface PresetCatalogPage {
  items: readonly PresetSummary[];
  /** Only set on the first page. */
  categories: readonly PresetCategory[];
  offset: number;
  limit: number;
  nextOffset: number;
  hasMore: boolean;
}

/** In the order in which the pages show them. */
export const PRESET_DOMAINS = ['interior', 'architecture', 'image'] as const;
export type PresetDomain = (typeof PRESET_DOMAINS)[number];

export function normalizePresetDomain(value: unknown): PresetDomain | null {
  const word = typeof value === 'string' ? value.trim().toLowerCase() : null;
  return PRESET_DOMAINS.find((domain) => domain === word) ?? null;
}

/** The tool pages that have presets. */
export const PRESET_FEATURES = ['imgCreate', 'img2style', 'detailEdit', 'imgEdit', 'video'] as const;
export type PresetFeature = (typeof PRESET_FEATURES)[number];
