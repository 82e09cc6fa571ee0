import type { AccountCleanup } from '../../../shared/channels/auth.ts';
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { resetR2SessionMetrics } from '../../utils/r2SessionMeter.ts';
import { sendToAllWindows } from './authPlatform.ts';

/** Tells all windows to delete what they keep of the account that was signed out. */
export function broadcastAccountCleanup(cleanup: AccountCleanup): void {
  try {
    resetR2SessionMetrics();
  } catch (error) {
    console.warn('[Auth] R2 session metrics reset failed:', messageOf(error));
  }
  sendToAllWindows(IPC_CHANNELS.AUTH.CLEANUP_LOCAL, cleanup);
}
