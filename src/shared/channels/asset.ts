import type { PrepareImportImageAnswer, PrepareImportImageRequest } from '../assets/importImage.ts';
import type { Call, Unbuilt } from './form.ts';

export interface AssetCalls {
  'asset:save': Unbuilt;
  'asset:await-background-upload': Unbuilt;
  'asset:save-local-first-start': Unbuilt;
  'asset:local-first-ack': Unbuilt;
  'asset:local-first-list': Unbuilt;
  'asset:local-first-resume': Unbuilt;
  'asset:local-first-retry': Unbuilt;
  'asset:local-first-update-geometry': Unbuilt;
  'asset:local-first-promotion-intent': Unbuilt;
  'asset:local-first-remove': Unbuilt;
  'asset:team-upload-start': Unbuilt;
  'asset:team-upload-status': Unbuilt;
  'asset:team-pending-checkpoint': Unbuilt;
  'asset:team-pending-list': Unbuilt;
  'asset:team-pending-remove': Unbuilt;
  'asset:team-read': Unbuilt;
  'asset:team-upload-v2-start': Unbuilt;
  'asset:team-upload-v2-retry-new-operation': Unbuilt;
  'asset:team-upload-v2-status': Unbuilt;
  'asset:team-upload-v2-recovery-list': Unbuilt;
  'asset:team-upload-v2-renderer-ack': Unbuilt;
  'asset:team-read-v2': Unbuilt;
  'asset:copy-external-image': Unbuilt;
  'asset:clone-shared-to-account': Unbuilt;
  'asset:materialize-shared-to-board': Unbuilt;
  'asset:load': Unbuilt;
  'asset:thumbnail-read': Unbuilt;
  'asset:thumbnail-write': Unbuilt;
  'asset:thumbnail-discard': Unbuilt;
  'asset:exists': Unbuilt;
  'asset:delete': Unbuilt;
  'asset:get-reference-usage': Unbuilt;
  'asset:repair-cache': Unbuilt;
  'asset:repair-history-cache': Unbuilt;
  'asset:schedule-aborted-board-import-assets': Unbuilt;
  'asset:release-draft-normalized-references': Unbuilt;
  'asset:save-temp': Unbuilt;
  'asset:prepare-import-image': Call<PrepareImportImageRequest, PrepareImportImageAnswer>;
}

export interface AssetEvents {
  'asset:local-first-result': unknown;
}
