/** Finds the thumbnails of presets, for references such as "preset:<id>:result-thumbnail". */
import { z } from 'zod';
import { codedError } from '../../../shared/errors/codedError.ts';
import { createAccountGuard } from '../../supabase/auth/accountGuard.ts';
import { requestJson as sendJson } from '../ai/server/paidAiServerClient.ts';
import type { CatalogClientOptions } from './catalogRequest.ts';
import { readAnswer } from './presetRecords.ts';

export const PRESET_PREVIEW_ROUTE = '/api/catalog/presets/previews';
export const MAX_PRESET_PREVIEW_REFS = 200;
/**
 * The pattern is anchored at both ends and accepts lowercase hex digits only, so an id in capitals
 * is refused. The last part must be one of the three kinds.
 */
export const PRESET_REF_PATTERN =
  /^preset:[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}:(?:result|source|end)-thumbnail$/;

const text = z.string().nullable();
/**
 * A row needs a non-empty URL or storage key. An asset id alone does not tell where the image is,
 * so such a row fails the whole answer.
 */
const row = z
  .strictObject({ refId: z.string(), assetId: text, assetUrl: text, r2Key: text })
  .refine(({ assetUrl, r2Key }) => assetUrl || r2Key)
  .readonly();
const answer = z.strictObject({ success: z.literal(true), previews: z.array(row).readonly() });

export type PresetPreviewRow = z.infer<typeof row>;

export function createPresetPreviewClient({ requestJson = sendJson, sessions }: CatalogClientOptions = {}) {
  return Object.freeze({
    /** References that the server does not know are omitted. */
    async resolvePresetPreviewRefs(refIds: readonly string[]): Promise<readonly PresetPreviewRow[]> {
      // The array check comes first because the later checks rely on it. Duplicates are refused,
      // not merged: [a, a] gives a set of size 1 for a length of 2.
      const isSound =
        Array.isArray(refIds) &&
        refIds.length > 0 &&
        refIds.length <= MAX_PRESET_PREVIEW_REFS &&
        new Set(refIds).size === refIds.length &&
        refIds.every((refId) => typeof refId === 'string' && PRESET_REF_PATTERN.test(refId));
      if (!isSound) throw codedError('preset_preview_input_invalid');
      const account = createAccountGuard(sessions && { sessions });
      if (!account.scope.userId || !account.isCurrent()) throw codedError('not_authenticated');
      // The scope captured above goes along with the request, so both belong to the same account.
      const request = { method: 'POST', body: { refIds }, expectedAccountScope: account.scope } as const;
      const received = await account.run(() => requestJson(PRESET_PREVIEW_ROUTE, request));
      const code = 'preset_preview_response_invalid';
      const { previews } = readAnswer(answer, received, code);
      // Equal sizes prove that no reference is repeated, and the subset check that none is
      // foreign. For the request [a, b], the answer [a] passes, while [a, a] and [c] are refused.
      const answered = new Set(previews.map(({ refId }) => refId));
      if (answered.size !== previews.length || !answered.isSubsetOf(new Set(refIds))) throw codedError(code);
      return previews;
    },
  });
}
