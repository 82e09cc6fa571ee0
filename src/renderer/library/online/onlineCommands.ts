/** The actions for online items. */
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { MaterialSize } from '../../../shared/library/materialSize.ts';
import { onlineItemName } from '../../../shared/library/online/itemName.ts';
import type { OnlineLibraryListItem } from '../../../shared/library/online/onlineRecords.ts';
import { currentAccount, currentExpectedUserId, invokeMain } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { commonFailureTextOr } from '../../platform/errors/commonFailures.ts';
import { addToast } from '../../ui/index.ts';
import { libraryAddNotice } from '../board/libraryAddNotice.ts';
import { thumbnailOf } from '../captureMediaThumbnail.ts';
import { putOnBoard, saveItem, showNotSaved } from '../window/itemCommands.ts';
import { deferClose } from '../window/pendingChanges.ts';
import { readOnlinePicture } from './onlinePictures.ts';
import { noteUsedItems } from './usedItems.ts';

/**
 * Only the fields that these actions need, so callers need not have a complete list item.
 */
type Item = Pick<OnlineLibraryListItem, 'id' | 'name' | 'tags' | 'thumbnailUrl' | 'updatedAt'> & MaterialSize;

/**
 * The callback handles one item and reports its outcome as a value: null for success, otherwise an
 * error code or message. It catches failed calls too, so they reach `putOnBoard` in the same form
 * as refusals.
 */
export function putOnlineItemsOnBoard(items: readonly Item[], chooseProject: () => void): Promise<void> {
  return putOnBoard(items, chooseProject, async (itemId) => {
    const request = { itemId, boardTransferRequestId: crypto.randomUUID(), openMaterialTool: true };
    try {
      const { success, error } = await invokeMain('online-library:request-copy-to-board', request);
      if (!success) return error ?? 'board_import_failed';
      // Only reached after a successful request, so refused items do not appear among the recently
      // used ones.
      noteUsedItems(currentAccount().userId ?? '', [itemId]);
      return null;
    } catch (error) {
      return codeOf(error) ?? messageOf(error);
    }
  });
}

export async function downloadOnlineItem({ id }: Pick<Item, 'id'>): Promise<void> {
  const answer = await invokeMain('online-library:download-file', { itemId: id }).catch(showNotSaved);
  // An answer that is neither saved nor has a reason shows no message at all.
  if (answer && !answer.saved && answer.reason) await showNotSaved(answer.reason);
  else if (answer?.saved) {
    // Splits at both kinds of separator, so paths from Windows and from other systems both end in
    // the bare file name.
    const name = answer.filePath.split(/[/\\]/).at(-1);
    addToast({ type: 'success', message: i18n.t('library:saved', { name }) });
  }
}

/** Saves copies among the user's own items, which are also available offline. */
export async function keepOnlineItems(items: readonly Item[]): Promise<void> {
  // The keys `success` and `duplicate` match the results of `keep`, which are used directly as an
  // index below.
  const tally = { total: items.length, success: 0, duplicate: 0 };
  let failure: unknown;
  // Pairs with `allowClose` after the loop. Errors are caught for each item, so a failed one does
  // not prevent that call.
  const allowClose = deferClose();
  // Items are saved one after the other, and a failure does not stop the rest. Only the last error
  // is remembered for the message.
  for (const item of items) {
    try {
      tally[await keep(item)] += 1;
    } catch (error) {
      console.warn('[library] an online item could not be kept:', messageOf(error));
      failure = error;
    }
  }
  allowClose();
  const { type, message } = libraryAddNotice(tally);
  // Duplicates count as saved, since the user already has them. With one of three items saved, the
  // notice built from the tally is shown; only if none was saved may the text of the failure
  // replace it.
  const hasSaved = tally.success + tally.duplicate > 0;
  addToast({ type, message: hasSaved ? message : commonFailureTextOr(failure, message) });
}

/**
 * Gets the asset of the item first, then its picture, and saves both as a library item of the
 * user. Any error along the way is left to the loop in `keepOnlineItems`.
 */
async function keep(item: Item): Promise<'success' | 'duplicate'> {
  const { id, thumbnailUrl, updatedAt, sizeWidthMm, sizeHeightMm, sizeBasis } = item;
  const { assetId, mimeType, fileExt } = await invokeMain('online-library:materialize-reference', {
    itemId: id,
    updatedAt,
  });
  // The picture is optional: without one, the item is saved with no thumbnail.
  const picture = await readOnlinePicture(thumbnailUrl, updatedAt);
  const answer = await saveItem({
    item: {
      id: `library_${crypto.randomUUID()}`,
      name: onlineItemName(item, i18n.language),
      assetId,
      mimeType,
      fileExt,
      onlineId: id,
      assetType: 'image',
      nodeType: 'referenceNode',
      nodeData: { sizeWidthMm, sizeHeightMm, sizeBasis },
    },
    thumbnailBuffer: picture ? await thumbnailOf(picture) : null,
    expectedUserId: currentExpectedUserId(),
  });
  if (answer.success) return 'success';
  // A duplicate arrives as an unsuccessful answer but is a normal outcome here, so only other
  // refusals throw.
  if (!answer.duplicate) throw codedError(answer.error ?? 'library_item_save_failed');
  return 'duplicate';
}
