/** The trash of the account's own boards, on the API server. What it confirms is told to this computer's copy as well. */
import type { LooseRecord } from '../../../../shared/ai/looseValues.ts';
import { recordOf } from '../../../../shared/ai/looseValues.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { projectLocalCacheRepository } from '../local/projectLocalCacheRepository.ts';
import { createTrashRequests, type TrashAccount, type TrashOptions } from './trashRequests.ts';

type Action = 'trash' | 'restore' | 'empty';
type SyncCache = (action: Action, receipt: LooseRecord) => Promise<unknown>;

export type PersonalBoardTrashClient = ReturnType<typeof createPersonalBoardTrashClient>;

export function createPersonalBoardTrashClient({
  syncCache = applyToLocalCache,
  ...options
}: TrashOptions & { syncCache?: SyncCache } = {}) {
  const requests = createTrashRequests(
    { route: '/api/personal/boards/trash', area: 'personal_board_trash', boardId: /^board_[A-Za-z0-9_-]{1,194}$/ },
    options,
  );

  async function read(account: TrashAccount, path: string): Promise<LooseRecord> {
    const answer = await account.get(path);
    if (answer.success !== true) throw requests.failureOf(answer);
    return answer;
  }

  async function change(action: 'trash' | 'restore', input: LooseRecord): Promise<LooseRecord> {
    const account = requests.bind(input);
    const { boardId, expectedLifecycleVersion } = input;
    const path = action === 'trash' ? '' : '/restore';
    const answer = await account.post(path, { boardId, expectedLifecycleVersion });
    if (answer.success !== true) throw requests.failureOf(answer);
    const receipt = recordOf(answer.receipt);
    const isOfStep = receipt.boardId === boardId && receipt.lifecycleVersion === Number(expectedLifecycleVersion) + 1;
    if (!isOfStep || !isComplete(action, receipt)) throw requests.refusal('result_invalid');
    const synced = await sync(action, receipt);
    account.check();
    return synced ? answer : { ...answer, cacheSynced: false };
  }

  /** The server's change stands whatever happens here; the next list sets the copy right. */
  async function sync(action: Action, receipt: LooseRecord): Promise<boolean> {
    try {
      await syncCache(action, receipt);
      return true;
    } catch (error) {
      console.warn('[personal-board-trash] local copy not updated:', messageOf(error));
      return false;
    }
  }

  return Object.freeze({
    list: async (input: LooseRecord) => read(requests.bind(input), ''),
    context: async (input: LooseRecord) =>
      read(requests.bind(input), `/context?boardId=${encodeURIComponent(String(input.boardId))}`),
    trash: (input: LooseRecord) => change('trash', input),
    restore: (input: LooseRecord) => change('restore', input),
    async empty(input: LooseRecord): Promise<LooseRecord> {
      const items = requests.requireItems(input.items);
      let cacheSynced = true;
      const receipt = await requests.empty({
        items,
        account: requests.bind(input),
        async onBatch(batch) {
          cacheSynced = (await sync('empty', batch)) && cacheSynced;
        },
      });
      return { success: true, receipt, cacheSynced };
    },
  });
}

export const personalBoardTrashClient = createPersonalBoardTrashClient();

function isComplete(action: 'trash' | 'restore', receipt: LooseRecord): boolean {
  if (action === 'restore') return typeof receipt.alreadyRestored === 'boolean';
  return isTime(receipt.deletedAt) && isTime(receipt.purgeAfter) && typeof receipt.alreadyTrashed === 'boolean';
}

function isTime(value: unknown): boolean {
  return typeof value === 'string' && !Number.isNaN(Date.parse(value));
}

function applyToLocalCache(action: Action, receipt: LooseRecord): Promise<unknown> {
  const cache = projectLocalCacheRepository;
  if (action === 'empty') {
    return cache.removePurgedPersonalBoardsFromSqlite((receipt.purgedBoardIds as unknown[]).map(String));
  }
  const { boardId, deletedAt } = receipt;
  return cache.applyPersonalBoardTrashReceiptToSqlite(action, {
    boardId: String(boardId),
    deletedAt: String(deletedAt),
  });
}
