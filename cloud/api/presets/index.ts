/** The preset catalog, which is the same for all users. */
import { z } from 'zod';
import { PRESET_DOMAINS, PRESET_FEATURES } from '../../../src/shared/presets/presetCatalog.ts';
import { uuid, wholeNumber } from '../../../src/shared/records/shapes.ts';
import type { Cloud, RouteFamily } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { type Category, PRESETS, type Preset } from './catalog.ts';
import { closeDrawingThread, picturesOf } from './pictures.ts';

const range = { offset: wholeNumber(), limit: wholeNumber(1, 30) };
/**
 * The three filters must be present, and null switches one off. Unknown fields are refused.
 */
const listBody = z.strictObject({
  type: wholeNumber(1, 3).nullable(),
  categoryId: uuid.nullable(),
  domain: z.enum(PRESET_DOMAINS).nullable(),
  ...range,
  includeCategories: z.boolean().optional(),
});
const pageBody = z.strictObject({ pageFeature: z.enum(PRESET_FEATURES), ...range });
const detailBody = z.strictObject({ id: uuid });
/**
 * A reference with a UUID takes 60 characters, 7 for `preset:`, 36 for the id and 17 for
 * `:result-thumbnail`, so it fits into the 80.
 */
const previewsBody = z.strictObject({ refIds: z.array(z.string().max(80)).min(1).max(200) });

const CREATED_AT = '2026-01-05T00:00:00.000Z';

export const family: RouteFamily = {
  name: 'presets',
  // Returns the function without calling it. The thread itself is created when pictures.ts is
  // loaded, not here.
  start: () => closeDrawingThread,
  routes: {
    async 'POST /api/catalog/presets/list'({ body }, cloud) {
      const listRequest = requireBody(listBody, body, 'preset_request_invalid');
      const { type, categoryId, domain, offset, limit, includeCategories = true } = listRequest;
      // A filter that is null is replaced by the preset's own value, which equals itself and so
      // excludes nothing.
      const found = PRESETS.filter(
        ({ category }) =>
          (type ?? category.type) === category.type &&
          (categoryId ?? category.id) === category.id &&
          (domain ?? category.domain) === category.domain,
      );
      // The page is cut first, because each summary may have to draw two pictures. One failed
      // summary rejects the whole request.
      const items = await Promise.all(found.slice(offset, offset + limit).map((preset) => summaryOf(cloud, preset)));
      // Counted from the items returned, not from the limit: offset 30 with limit 30 over all 33
      // presets gives 3 items, a next offset of 33 and `hasMore` false.
      const nextOffset = offset + items.length;
      // Taken from the whole catalog, not from the filtered presets, so the list of categories
      // doesn't shrink with a filter.
      const categories = includeCategories ? categoriesOf(PRESETS).map(categoryRow) : [];
      const hasMore = nextOffset < found.length;
      return { body: { success: true, items, categories, offset, limit, nextOffset, hasMore } };
    },

    async 'POST /api/catalog/presets/page'({ body }, cloud) {
      const { pageFeature, offset, limit } = requireBody(pageBody, body, 'preset_request_invalid');
      const found = PRESETS.filter(({ category }) => category.features.includes(pageFeature));
      const shown = found.slice(offset, offset + limit);
      // Grouped after paging, so a category can appear on two pages. With a limit of 5, the first
      // page for `img2style` has 4 mood presets and 1 material preset, and the next starts with
      // material again.
      const groups = await Promise.all(
        categoriesOf(shown).map(async (category) => ({
          category: categoryRow(category),
          presets: await Promise.all(
            shown.filter((preset) => preset.category === category).map((preset) => summaryOf(cloud, preset)),
          ),
        })),
      );
      const nextOffset = offset + shown.length;
      const answer = { groups, total: found.length, count: shown.length, offset, limit, nextOffset };
      return { body: { success: true, ...answer, hasMore: nextOffset < found.length } };
    },

    async 'POST /api/catalog/presets/detail'({ body }, cloud) {
      const { id } = requireBody(detailBody, body, 'preset_request_invalid');
      const preset = PRESETS.find((known) => known.id === id);
      if (!preset) throw new Refusal(404, 'preset_not_found');
      const none = { prompt_note: null, prompt_note_i18n: null, description: null, description_i18n: null };
      const assets = { source_asset_id: null, result_asset_id: null, end_asset_id: null, end_url: null };
      const facts = { recommended_model: null, created_at: CREATED_AT, updated_at: CREATED_AT };
      const summary = await summaryOf(cloud, preset);
      return {
        body: { success: true, preset: { ...summary, ...none, ...assets, ...facts, prompt_text: preset.prompt } },
      };
    },

    /** Returns preview pictures by reference, such as "preset:<id>:result-thumbnail". Ignores unknown references. */
    async 'POST /api/catalog/presets/previews'({ body }, cloud) {
      const { refIds } = requireBody(previewsBody, body, 'preset_request_invalid');
      const found = await Promise.all(
        refIds.map(async (refId) => {
          // Only the second and third parts are looked at. An unknown id skips picturesOf below,
          // so nothing is drawn for it.
          const [, id, kind] = refId.split(':');
          const preset = PRESETS.find((known) => known.id === id);
          const pictures = preset && (await picturesOf(cloud, preset));
          // Stays falsy for an unknown kind and for the source of a type 1 preset. The empty array
          // below then drops the reference.
          const assetUrl =
            kind === 'result-thumbnail' ? pictures?.result : kind === 'source-thumbnail' && pictures?.source;
          return assetUrl ? [{ refId, assetId: null, assetUrl, r2Key: null }] : [];
        }),
      );
      return { body: { success: true, previews: found.flat() } };
    },
  },
};

/**
 * A Set compares objects by identity and keeps the order of first appearance.
 */
function categoriesOf(presets: readonly Preset[]): Category[] {
  return [...new Set(presets.map(({ category }) => category))];
}

/**
 * The position is taken in the whole catalog, so it doesn't depend on filters or pages: Rooms has
 * 7, after four interior and three architecture styles.
 */
function categoryRow(category: Category) {
  const { id, type, domain, name } = category;
  return { id, type, domain, name: name.en, name_i18n: name, sort_order: categoriesOf(PRESETS).indexOf(category) };
}

/**
 * Waits for the pictures, so the first summary of a preset can take as long as drawing them.
 */
async function summaryOf(cloud: Cloud, preset: Preset) {
  const { id, category, title } = preset;
  const { source, result } = await picturesOf(cloud, preset);
  return {
    id,
    type: category.type,
    category_id: category.id,
    title: title.en,
    title_i18n: title,
    sort_order: PRESETS.indexOf(preset),
    is_active: true,
    category: categoryRow(category),
    source_preview_url: source,
    preview_url: result,
    preview_r2_key: null,
    preview_asset_id: null,
    end_preview_url: null,
    end_preview_r2_key: null,
    end_preview_asset_id: null,
  };
}
