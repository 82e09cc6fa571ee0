/** The channels of the preset catalog. */
import type { PresetRefusal } from '../../../shared/channels/presetLibrary.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { firstPresent, isRecord, recordOf } from '../../../shared/records/looseValues.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { createPresetReads } from './presetReads.ts';

/**
 * Each handler passes its work to answered, so an error thrown by the reads reaches the page as a
 * refusal with a code instead of as a rejected call.
 */
export const presetLibraryService = {
  register(channels: AppChannels, reads = createPresetReads()): void {
    channels.handle('preset-library:list-for-page', (request) =>
      answered(async () => {
        const { pageFeature, page_feature, forceRefresh } = recordOf(request);
        // A request that is not a record is taken as the feature itself, so 'img2style' and {
        // page_feature: 'img2style' } ask for the same list.
        const feature = isRecord(request) ? firstPresent(pageFeature, page_feature) : request;
        // Only the boolean true forces a refresh. A text such as 'true' still reads through the
        // cache.
        return { groups: await reads.listForPage(feature, { forceRefresh: forceRefresh === true }) };
      }),
    );
    channels.handle('preset-library:list-all', (request) =>
      answered(async () => {
        const given = recordOf(request);
        // The given keys come first, so that the values found under either spelling replace them.
        const options = {
          ...given,
          categoryId: firstPresent(given.categoryId, given.category_id),
          domain: firstPresent(given.domain, given.imageEditDomain, given.image_edit_domain),
        };
        return { page: await reads.listAll(options) };
      }),
    );
    channels.handle('preset-library:detail', (request) =>
      answered(async () => {
        const { id, presetId, preset_id } = recordOf(request);
        const wanted = isRecord(request) ? firstPresent(id, presetId, preset_id) : request;
        return { preset: await reads.getPresetDetail(wanted) };
      }),
    );
  },
};

async function answered<Answer extends object>(
  read: () => Promise<Answer>,
): Promise<({ success: true } & Answer) | PresetRefusal> {
  try {
    // The await has to stay inside the try block. If the promise were returned directly, its
    // rejection would bypass the catch.
    return { success: true, ...(await read()) };
  } catch (error) {
    return { success: false, error: messageOf(error), code: codeOf(error) };
  }
}
