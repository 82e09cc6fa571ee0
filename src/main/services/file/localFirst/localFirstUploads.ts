/** The one outbox of this process, with what uploads from it. */
import { PATHS } from '../../../utils/appPaths.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { createAssetLocalFirstOutbox } from './assetLocalFirstOutbox.ts';
import { createAssetLocalFirstUploadCoordinator } from './assetLocalFirstUploadCoordinator.ts';
import { createUnfinishedUploads } from './unfinishedUploads.ts';

export type LocalFirstUploads = ReturnType<typeof createLocalFirstUploads>;

export function createLocalFirstUploads() {
  const outbox = createAssetLocalFirstOutbox({ userDataDir: files.dirname(PATHS.DB_DIR()) });
  const coordinator = createAssetLocalFirstUploadCoordinator({ outbox });
  const { start: startUnfinishedUploads } = createUnfinishedUploads({ outbox, coordinator });
  return { coordinator, isAwaitingUpload: outbox.namesAsset, startUnfinishedUploads };
}
