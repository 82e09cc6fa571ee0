/** The channels for the trash of board items. */

import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { errorTextForPage } from '../../bridge/channelFailures.ts';
import type { AppChannels } from '../../bridge/channels.ts';

/**
 * The module is loaded on the first request. Later calls get the same instance from the module
 * cache, so its state is kept between requests.
 */
const trash = () => import('./boardItems.ts');

export function register(channels: AppChannels): void {
  const { LIST, RESTORE } = IPC_CHANNELS.ITEM_TRASH;
  // A request without a payload reaches `listTrash` as `undefined` and doesn't throw here.
  channels.handle(LIST, (sent) => answered(async () => (await trash()).listTrash(sent?.boardIds)));
  channels.handle(RESTORE, (sent) => answered(async () => (await trash()).restoreItem(sent)));
}

async function answered<Answer>(operation: () => Promise<Answer>) {
  try {
    // The `await` keeps a rejection inside this `try`.
    return await operation();
  } catch (error) {
    console.error('[item-trash] IPC handler failed:', codeOf(error) ?? messageOf(error));
    return { success: false as const, error: errorTextForPage(error, 'item_trash_failed') };
  }
}
