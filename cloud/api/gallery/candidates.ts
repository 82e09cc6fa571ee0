/** Checks whether a history entry can be published in the gallery, and returns what others would see. */
import { createHash } from 'node:crypto';
import { resolveGenerationName } from '../../../src/shared/ai/generationNamePolicy.ts';
import { getGenerationSizeLabel, getImageModelLabel } from '../../../src/shared/ai/generationOptionLabelPolicy.ts';
import {
  GALLERY_PUBLIC_OPTION_KEYS,
  type GalleryCategory,
  type GalleryEligibility,
} from '../../../src/shared/gallery/gallery.ts';
import { galleryLabel } from '../../../src/shared/gallery/galleryTexts.ts';
import { type LooseRecord, recordOf, textOf } from '../../../src/shared/records/looseValues.ts';
import { memberOf } from '../../../src/shared/records/memberOf.ts';
import type { Cloud, CloudUser } from '../../contract.ts';
import { findStoredAsset } from '../assets/objects.ts';

/**
 * The hash covers all the other fields, so changing a field, a label or even the order of the
 * properties makes the hashes that clients already hold stale.
 */
export interface Candidate {
  category: GalleryCategory;
  toolKey: string | null;
  toolName: string;
  engineLabel: string | null;
  sizeLabel: string | null;
  publicOptions: Record<string, string> | null;
  /** Object keys. */
  source: string | null;
  result: string;
  hash: string;
}

type Reason = NonNullable<GalleryEligibility['reason']>;

const DAILY_LIMIT = 20;
const DAY_MS = 24 * 60 * 60 * 1000;
const CATEGORIES: Readonly<Record<string, GalleryCategory>> = {
  IMG2IMG: 'interior_arch_edit',
  ADJUST: 'adjust',
  FOCUS_EXTEND: 'focus_extend',
  IMG_EDIT: 'img_edit',
  CONCEPT_TO_IMAGE: 'interior_arch_generate',
  IMG2STYLE: 'interior_arch_preset',
  MATERIAL_VISUALIZER: 'select_change',
  TEXT_TO_IMAGE: 'img_create',
};

/**
 * Returns either the candidate or a reason as plain text, and callers tell them apart with
 * `typeof`. The first failed check decides the reason, so the order of the checks is visible to
 * users.
 */
export async function readCandidate(cloud: Cloud, user: CloudUser, historyId: string): Promise<Candidate | Reason> {
  // One query fetches the entry and all facts about it. Entries of other users don't match
  // `user_id = $2`, so they look the same as missing ones.
  const [entry] = await cloud.database.sql<LooseRecord>(
    `select *, exists (select from api.gallery_submissions where history_id = $1 and status in ('pending', 'approved')) as active,
         exists (select from public.jobs where jobs.id = history.api_generation_id and jobs.user_id::text = $2
           and jobs.result_asset_id = history.result_asset_id) as generated,
         (select count(*)::int from api.gallery_submissions where user_id::text = $2 and created_at > $3) as today
       from public.history where id = $1 and user_id = $2`,
    [historyId, user.id, new Date(cloud.now() - DAY_MS)],
  );
  if (!entry) return 'gallery_history_not_found';
  const name = resolveGenerationName(entry);
  const category = name && memberOf(CATEGORIES, name.category);
  if (!category) return 'gallery_feature_not_supported';
  if (entry.status !== 'success') return 'gallery_not_completed';
  // Programs can write history entries with any image, so only the job proves that it was generated.
  if (!entry.generated) return 'gallery_completion_unverified';
  if (entry.active) return 'gallery_active_submission_exists';
  // The window slides over the last 24 hours and counts submissions of every status, so
  // withdrawing one doesn't free a place. With 20 counted, the next is refused.
  if (Number(entry.today) >= DAILY_LIMIT) return 'gallery_daily_limit';
  const [result, source] = await Promise.all(
    [entry.result_asset_id, entry.source_asset_id].map((id) =>
      textOf(id) ? findStoredAsset(cloud, user.id, textOf(id)) : undefined,
    ),
  );
  if (!result) return 'gallery_asset_unavailable';
  // Only `img_create` can do without a source. If such an entry has one anyway, it is left out of
  // the candidate below.
  if (category !== 'img_create' && !source) return 'gallery_source_missing';
  const options = recordOf(entry.options);
  const candidate = {
    category,
    toolKey: name.productKey,
    toolName: name.name,
    engineLabel: getImageModelLabel(options.actualModel) ?? getImageModelLabel(entry.engine_id),
    // Programs can write any text in the options of an entry.
    sizeLabel: galleryLabel.safeParse(getGenerationSizeLabel(options.requestedSize ?? options.size)).data ?? null,
    publicOptions: publicOptionsOf(options),
    source: (category !== 'img_create' && source?.object_key) || null,
    result: result.object_key,
  };
  // Hashing the history id together with the candidate ties the user's consent to exactly what the
  // preview showed. If anything differs at submission, the hashes don't match.
  return {
    ...candidate,
    hash: createHash('sha256')
      .update(JSON.stringify([historyId, candidate]))
      .digest('hex'),
  };
}

/**
 * An option set directly wins over the same key in `requestPolicy`. Values need 1 to 64 characters
 * and a letter or digit at the start: "16:9" passes, but "two words" is dropped because of the
 * space. A direct value that fails the pattern isn't replaced by the one from the policy.
 */
function publicOptionsOf(options: LooseRecord): Record<string, string> | null {
  const policy = recordOf(options.requestPolicy);
  const found = GALLERY_PUBLIC_OPTION_KEYS.flatMap((key) => {
    const value = textOf(options[key]) || textOf(policy[key]);
    return /^[A-Za-z0-9][\w.:-]{0,63}$/.test(value) ? [[key, value]] : [];
  });
  return found.length > 0 ? Object.fromEntries(found) : null;
}
