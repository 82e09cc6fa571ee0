/** The channels for copying board items. */
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { AppChannels } from '../../bridge/channels.ts';

export function register(channels: AppChannels): void {
  channels.handle(IPC_CHANNELS.ITEM_COPY.COPY, async (sent) => {
    try {
      return await (await import('./boardItems.ts')).copyItem(sent);
    } catch (error) {
      console.error('[item-copy] IPC handler failed:', codeOf(error) ?? messageOf(error));
      return { success: false, error: 'item_copy_failed' };
    }
  });
}
