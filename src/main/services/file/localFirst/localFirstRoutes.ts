/** Connects a local-first upload to the frame that called, and disconnects it when the frame's page is closed. */
import type { ChannelEvent, Page } from '../../../../desktop/contract.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { sendEvent } from '../../../bridge/channels.ts';
import type { AssetLocalFirstUploadCoordinator } from './assetLocalFirstUploadCoordinator.ts';
import type { AssetLocalFirstRoute } from './localFirstTransfers.ts';

export function captureAssetLocalFirstRoute({ sender, senderFrame: frame }: ChannelEvent): AssetLocalFirstRoute {
  if (!frame) throw codedError('asset_local_first_route_required');
  // Copied now, because send compares them with the values that the frame has later.
  const { processId, routingId } = frame;
  return Object.freeze<AssetLocalFirstRoute>({
    processId,
    routingId,
    windowPageId: sender.id,
    // On false, deliver clears the transfer's route, and the result stays available in the record.
    send(result) {
      // A frame captured with routing id 4 that now has 9 is no longer the caller, so it gets
      // nothing.
      const isSame = frame.processId === processId && frame.routingId === routingId;
      if (sender.destroyed || frame.destroyed || !isSame) return false;
      sendEvent(sender, 'asset:local-first-result', result);
      return true;
    },
  });
}

/** Adds the listeners to each page only once. */
export function createLocalFirstPageWatch(
  coordinator: Pick<AssetLocalFirstUploadCoordinator, 'abandonWindowPage'>,
): (page: Page) => void {
  // Holds the pages weakly, so that a closed page can still be collected.
  const watched = new WeakSet<Page>();
  return (page) => {
    if (watched.has(page)) return;
    watched.add(page);
    // Can run more than once for a page, for example on 'gone' and then on 'destroyed'.
    const abandon = () => coordinator.abandonWindowPage(page.id);
    page.on('destroyed', abandon);
    page.on('gone', abandon);
    page.on('did-navigate', abandon);
  };
}
