/** Creates the team asset services and registers their channels. */
import type { AppWindow } from '../../../desktop/contract.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { bindAssetStorePorts } from '../file/assets/assetStorePorts.ts';
import { isV2DesktopEnabled } from './client/transportV2.ts';
import { createTeamPendingImageReplayJournal } from './pendingImages/teamPendingImageReplayJournal.ts';
import { registerTeamAssetChannels } from './teamAssetChannels.ts';
import { teamAssetDesktopClient as client } from './teamAssetDesktopClient.ts';
import { registerTeamAssetV2Channels } from './teamAssetV2Channels.ts';
import { createTeamAssetUploadV2OperationStore } from './uploadStore/teamAssetUploadV2OperationStore.ts';

/**
 * The order matters: the setting is validated, the asset store gets its access to team uploads,
 * then the channels of the first protocol are registered, and last those of the second.
 */
export function registerTeamAssetHandlers(
  channels: AppChannels,
  { getMainWindow, env = process.env }: { getMainWindow: () => AppWindow | null; env?: NodeJS.ProcessEnv },
): void {
  // Check this first, because an invalid setting must stop the program before any channel exists.
  const isV2Enabled = isV2DesktopEnabled(env);
  const userDataDir = PATHS.USER_DATA_DIR();
  const journal = createTeamPendingImageReplayJournal({ userDataDir });
  const { namesAsset: isPending } = journal;
  // Hands the asset store only two functions, the prepared upload and the journal's lookup,
  // instead of the whole client.
  bindAssetStorePorts({ teamAssets: { startPrepared: client.startPrepared, isPending } });
  registerTeamAssetChannels(channels, { client, journal, getMainWindow, env });
  // With the second protocol off, neither its operation store nor its channels are created, while
  // the first protocol keeps working.
  if (!isV2Enabled) return;
  // Read once for the store, whereas assertV2DesktopEnabled reads the same setting again at each
  // call.
  const allowExternalEditor = env.TEAM_PLAN_EXTERNAL_EDITOR_ENABLED === '1';
  const store = createTeamAssetUploadV2OperationStore({ userDataDir, allowExternalEditor });
  registerTeamAssetV2Channels(channels, { client, store, getMainWindow, env });
}
