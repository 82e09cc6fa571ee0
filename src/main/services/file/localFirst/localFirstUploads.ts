/** The outbox that the whole process shares, with the services that upload from it. */
import { PATHS } from '../../../utils/appPaths.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { createAssetLocalFirstOutbox } from './assetLocalFirstOutbox.ts';
import { createAssetLocalFirstUploadCoordinator } from './assetLocalFirstUploadCoordinator.ts';
import { createUnfinishedUploads } from './unfinishedUploads.ts';

/**
 * Large enough for a folder of photographs that is dropped on a board without a connection. Otherwise, only the disk
 * space is limited.
 */
const MOST_WAITING = 2_048;

export type LocalFirstUploads = ReturnType<typeof createLocalFirstUploads>;

export function createLocalFirstUploads() {
  const outbox = createAssetLocalFirstOutbox({
    userDataDir: files.dirname(PATHS.DB_DIR()),
    maxEntries: MOST_WAITING,
  });
  const coordinator = createAssetLocalFirstUploadCoordinator({ outbox, maxPending: MOST_WAITING });
  const { start: startUnfinishedUploads } = createUnfinishedUploads({ outbox, coordinator });
  return {
    coordinator,
    isAwaitingUpload: outbox.namesAsset,
    startUnfinishedUploads,
  };
}
