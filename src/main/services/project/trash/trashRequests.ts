/**
 * Shared by both kinds of trash: requests for one account, and emptying in steps that are small enough for the server.
 */

import type {
  EmptyReceipt,
  TrashAnswer,
  TrashItem,
  TrashSuccess,
} from '../../../../shared/channels/personalBoardTrash.ts';
import { type CodedError, codedError } from '../../../../shared/errors/codedError.ts';
import { isRecord, type LooseRecord, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { slicesOf } from '../../../../shared/records/slices.ts';
import { type AccountSessions, createAccountGuard } from '../../../supabase/auth/accountGuard.ts';
import { type RequestJson, requestJson } from '../../ai/server/paidAiServerClient.ts';

export interface TrashKind {
  route: string;
  /** The prefix of all error codes, for example "personal_board_trash". */
  area: string;
  boardId: RegExp;
}

export interface TrashOptions {
  requestJson?: RequestJson;
  auth?: AccountSessions;
}

export interface TrashAccount {
  get<Receipt>(path: string): Promise<TrashAnswer<Receipt>>;
  post<Receipt>(path: string, body: LooseRecord): Promise<TrashAnswer<Receipt>>;
  /** Throws if the account that made the request is no longer signed in. */
  check(): void;
}

type EmptiedBatch = Pick<EmptyReceipt, 'purgedBoardIds' | 'skipped'> & LooseRecord;

interface Emptying {
  items: readonly TrashItem[];
  account: TrashAccount;
  /** Fields that are added to every request and must be the same in every receipt. */
  named?: LooseRecord;
  onBatch?: (batch: EmptiedBatch) => Promise<void>;
}

const ITEMS_PER_REQUEST = 20;

export function createTrashRequests(
  kind: TrashKind,
  { requestJson: request = requestJson, auth: sessions }: TrashOptions,
) {
  const refusal = (reason: string) => codedError(`${kind.area}_${reason}`);

  /** The page has its own count of account changes, so only the user id is compared. */
  function bind(input: LooseRecord): TrashAccount {
    const { userId, generation } = recordOf(input.expectedAccountScope);
    const accountChanged = () => refusal('account_changed');
    if (!Number.isSafeInteger(generation)) throw accountChanged();
    const account = createAccountGuard({ expectedUserId: textOf(userId), accountChanged, sessions });
    account.assertCurrent();
    const send = async <Receipt>(path: string, options: { method?: string; body?: LooseRecord }) => {
      const answer = await account.run(() =>
        request(`${kind.route}${path}`, { ...options, expectedAccountScope: account.scope }),
      );
      // The callers validate the fields that they use. Everything else is shown as the server sent it.
      return (answer ?? { success: false, error: '' }) as TrashAnswer<Receipt>;
    };
    return {
      check: account.assertCurrent,
      get: (path) => send(path, {}),
      post: (path, body) => send(path, { method: 'POST', body }),
    };
  }

  function requireSuccess<Receipt>(answer: TrashAnswer<Receipt>): TrashSuccess<Receipt> {
    if (answer.success === true) return answer;
    const reason = answer.code || answer.error;
    throw reason ? codedError(reason) : refusal('request_failed');
  }

  function requireItems(items: unknown): TrashItem[] {
    const isItem = (item: unknown) =>
      isRecord(item) &&
      kind.boardId.test(String(item.boardId)) &&
      Number.isInteger(item.expectedLifecycleVersion) &&
      Number(item.expectedLifecycleVersion) >= 1;
    if (!Array.isArray(items) || !items.length || !items.every(isItem)) throw refusal('input_invalid');
    return items.map(({ boardId, expectedLifecycleVersion }) => ({ boardId, expectedLifecycleVersion }));
  }

  /**
   * If an error occurs after some items were deleted permanently, this stops and returns what was deleted instead of
   * throwing.
   */
  async function empty({ items, account, named = {}, onBatch }: Emptying): Promise<EmptyReceipt> {
    const purgedBoardIds: string[] = [];
    const skipped: EmptyReceipt['skipped'] = [];
    for (const batch of slicesOf(items, ITEMS_PER_REQUEST)) {
      const receipt = await emptyBatch(batch, { account, named }).catch((error) => {
        account.check();
        if (purgedBoardIds.length && !isOwnRefusal(error)) return null;
        throw error;
      });
      if (!receipt) break;
      await onBatch?.(receipt);
      account.check();
      purgedBoardIds.push(...receipt.purgedBoardIds);
      skipped.push(...receipt.skipped);
    }
    return { ...named, purgedBoardIds, skipped, unsent: items.length - purgedBoardIds.length - skipped.length };
  }

  async function emptyBatch(
    items: readonly TrashItem[],
    { account, named }: Required<Pick<Emptying, 'account' | 'named'>>,
  ): Promise<EmptiedBatch> {
    const answer = requireSuccess(await account.post<EmptiedBatch>('/empty', { ...named, items }));
    const receipt: LooseRecord = recordOf(answer.receipt);
    const asked = new Set<unknown>(items.map(({ boardId }) => boardId));
    const isReceipt =
      isListOf(receipt.purgedBoardIds, (id) => asked.has(id)) &&
      isListOf(receipt.skipped, (row) => isRecord(row) && asked.has(row.boardId) && typeof row.reason === 'string') &&
      Object.entries(named).every(([key, value]) => receipt[key] === value);
    if (!isReceipt) throw refusal('result_invalid');
    return answer.receipt;
  }

  function isOwnRefusal(error: CodedError): boolean {
    return error.code === `${kind.area}_result_invalid`;
  }

  return { bind, requireSuccess, refusal, requireItems, empty };
}

function isListOf(value: unknown, isItem: (item: unknown) => boolean): boolean {
  return Array.isArray(value) && value.every(isItem);
}
