/** The trash for the account's own boards, on the API server. Confirmed changes are also applied to the local copy. */

import type {
  EmptyReceipt,
  RestoreReceipt,
  TrashContext,
  TrashList,
  TrashReceipt,
  TrashSuccess,
} from '../../../../shared/channels/personalBoardTrash.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { projectLocalCacheRepository as localCache } from '../local/projectLocalCacheRepository.ts';
import { createTrashRequests, type TrashOptions } from './trashRequests.ts';

/**
 * Limited to the two functions used here, so that a test can pass a small replacement for the
 * repository.
 */
type CacheUpdate = Pick<
  typeof localCache,
  'applyPersonalBoardTrashReceiptToSqlite' | 'removePurgedPersonalBoardsFromSqlite'
>;

export type PersonalBoardTrashClient = ReturnType<typeof createPersonalBoardTrashClient>;

export function createPersonalBoardTrashClient({
  cache = localCache,
  ...options
}: TrashOptions & { cache?: CacheUpdate } = {}) {
  // The pattern is anchored and allows at most 200 characters, 6 for the prefix and 194 after it.
  // An id such as teamboard_1 doesn't match.
  const requests = createTrashRequests(
    { route: '/api/personal/boards/trash', area: 'personal_board_trash', boardId: /^board_[A-Za-z0-9_-]{1,194}$/ },
    options,
  );

  /** The server increases the lifecycle version of a board by one with every step. */
  async function takeStep<Receipt extends TrashReceipt | RestoreReceipt>(
    action: 'trash' | 'restore',
    input: LooseRecord,
    isComplete: (receipt: LooseRecord) => boolean,
  ): Promise<TrashSuccess<Receipt>> {
    // The account is bound before the request and checked again at the end, so one step belongs to
    // one account throughout.
    const account = requests.bind(input);
    const { boardId, expectedLifecycleVersion } = input;
    const path = action === 'trash' ? '' : '/restore';
    const answer = requests.requireSuccess(await account.post<Receipt>(path, { boardId, expectedLifecycleVersion }));
    const receipt: LooseRecord = recordOf(answer.receipt);
    // The receipt must be for this board and exactly one version further: an expected version of 2
    // needs 3. Any other receipt is refused before the local copy is touched.
    const isOfStep = receipt.boardId === boardId && receipt.lifecycleVersion === Number(expectedLifecycleVersion) + 1;
    if (!isOfStep || !isComplete(receipt)) throw requests.refusal('result_invalid');
    // Null tells the local copy that the board is no longer in the trash.
    const deletedAt = action === 'trash' ? String(receipt.deletedAt) : null;
    const synced = await isSynced(cache.applyPersonalBoardTrashReceiptToSqlite(String(boardId), deletedAt));
    // Comes after the last wait, so an account change during the local update also ends in an
    // error and not in an answer for the wrong account.
    account.check();
    return synced ? answer : { ...answer, cacheSynced: false };
  }

  return Object.freeze({
    // Being async, it reports an error thrown while binding the account as a rejected promise,
    // like the other methods.
    list: async (input: LooseRecord) => requests.requireSuccess(await requests.bind(input).get<TrashList>('')),
    context: async (input: LooseRecord) => {
      // Encoding keeps characters such as & or # in the id from changing the query.
      const path = `/context?boardId=${encodeURIComponent(String(input.boardId))}`;
      return requests.requireSuccess(await requests.bind(input).get<TrashContext>(path));
    },
    // Both times must be readable, because deletedAt is written to the local copy.
    trash: (input: LooseRecord) =>
      takeStep<TrashReceipt>(
        'trash',
        input,
        (receipt) =>
          isTime(receipt.deletedAt) && isTime(receipt.purgeAfter) && typeof receipt.alreadyTrashed === 'boolean',
      ),
    restore: (input: LooseRecord) =>
      takeStep<RestoreReceipt>('restore', input, (receipt) => typeof receipt.alreadyRestored === 'boolean'),
    async empty(input: LooseRecord): Promise<TrashSuccess<EmptyReceipt>> {
      // Checked before the account is bound, so invalid items give the input error even without a
      // valid account.
      const items = requests.requireItems(input.items);
      let cacheSynced = true;
      const receipt = await requests.empty({
        items,
        account: requests.bind(input),
        async onBatch({ purgedBoardIds }) {
          const removal = cache.removePurgedPersonalBoardsFromSqlite(purgedBoardIds);
          // The wait stands on the left so that it happens for every batch, even after an earlier
          // failure. Once false, the value stays false: results of false and then true give false.
          cacheSynced = (await isSynced(removal)) && cacheSynced;
        },
      });
      return { success: true, receipt, cacheSynced };
    },
  });
}

export const personalBoardTrashClient = createPersonalBoardTrashClient();

/**
 * Returns false if the local copy could not be updated. The server's change remains valid, and the next list corrects
 * the copy.
 */
async function isSynced(update: Promise<unknown>): Promise<boolean> {
  try {
    await update;
    return true;
  } catch (error) {
    console.warn('[personal-board-trash] local copy not updated:', messageOf(error));
    return false;
  }
}

/**
 * The type is checked first because Date.parse converts other values to text. A text without a
 * readable date gives NaN and is refused.
 */
function isTime(value: unknown): boolean {
  return typeof value === 'string' && !Number.isNaN(Date.parse(value));
}
