import type { Call } from './form.ts';

export interface AssetCalls {
  'asset:save': Call<unknown, unknown>;
  'asset:await-background-upload': Call<unknown, unknown>;
  'asset:save-local-first-start': Call<unknown, unknown>;
  'asset:local-first-ack': Call<unknown, unknown>;
  'asset:local-first-list': Call<unknown, unknown>;
  'asset:local-first-resume': Call<unknown, unknown>;
  'asset:local-first-retry': Call<unknown, unknown>;
  'asset:local-first-update-geometry': Call<unknown, unknown>;
  'asset:local-first-promotion-intent': Call<unknown, unknown>;
  'asset:local-first-remove': Call<unknown, unknown>;
  'asset:team-upload-start': Call<unknown, unknown>;
  'asset:team-upload-status': Call<unknown, unknown>;
  'asset:team-pending-checkpoint': Call<unknown, unknown>;
  'asset:team-pending-list': Call<unknown, unknown>;
  'asset:team-pending-remove': Call<unknown, unknown>;
  'asset:team-read': Call<unknown, unknown>;
  'asset:team-upload-v2-start': Call<unknown, unknown>;
  'asset:team-upload-v2-retry-new-operation': Call<unknown, unknown>;
  'asset:team-upload-v2-status': Call<unknown, unknown>;
  'asset:team-upload-v2-recovery-list': Call<unknown, unknown>;
  'asset:team-upload-v2-renderer-ack': Call<unknown, unknown>;
  'asset:team-read-v2': Call<unknown, unknown>;
  'asset:copy-external-image': Call<unknown, unknown>;
  'asset:clone-shared-to-account': Call<unknown, unknown>;
  'asset:materialize-shared-to-board': Call<unknown, unknown>;
  'asset:load': Call<unknown, unknown>;
  'asset:thumbnail-read': Call<unknown, unknown>;
  'asset:thumbnail-write': Call<unknown, unknown>;
  'asset:thumbnail-discard': Call<unknown, unknown>;
  'asset:exists': Call<unknown, unknown>;
  'asset:delete': Call<unknown, unknown>;
  'asset:get-reference-usage': Call<unknown, unknown>;
  'asset:repair-cache': Call<unknown, unknown>;
  'asset:repair-history-cache': Call<unknown, unknown>;
  'asset:schedule-aborted-board-import-assets': Call<unknown, unknown>;
  'asset:release-draft-normalized-references': Call<unknown, unknown>;
  'asset:save-temp': Call<unknown, unknown>;
  'asset:prepare-import-image': Call<unknown, unknown>;
}

export interface AssetEvents {
  'asset:local-first-result': unknown;
}
