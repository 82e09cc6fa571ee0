/*
 * Types the calls that read presets: the groups of one page, a list read in portions, or a single
 * preset. `success` tells the data from a refusal.
 */
import type { PresetCatalogPage, PresetDetail, PresetFeature, PresetGroup } from '../presets/presetCatalog.ts';
import type { Call } from './form.ts';

export interface PresetRefusal {
  success: false;
  error: string;
  /**
   * Can be null, so a caller that branches on it needs a fallback; `error` is always a string.
   */
  code: string | null;
}

export interface PresetListRequest {
  type?: number | string | null;
  categoryId?: string | null;
  domain?: string | null;
  offset?: number | null;
  /** The default is 15, the maximum 30. */
  limit?: number | null;
  /**
   * Unlike the other fields, this one doesn't accept null.
   */
  forceRefresh?: boolean;
}

export interface PresetLibraryCalls {
  /** All presets of a tool page, by category. */
  'preset-library:list-for-page': Call<
    PresetFeature | { pageFeature: PresetFeature; forceRefresh?: boolean },
    { success: true; groups: readonly PresetGroup[] } | PresetRefusal
  >;
  'preset-library:list-all': Call<
    PresetListRequest | undefined,
    { success: true; page: PresetCatalogPage } | PresetRefusal
  >;
  'preset-library:detail': Call<string | { id: string }, { success: true; preset: PresetDetail } | PresetRefusal>;
}
