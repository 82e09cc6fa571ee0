/** Copies of the items of boards, and deleted ones, which the server keeps restorable for 30 days. */

import type { ItemCopyAnswer } from '../../../shared/channels/itemCopy.ts';
import type { TrashedItem } from '../../../shared/channels/itemTrash.ts';
import { type LooseRecord, listOf, recordOf } from '../../../shared/records/looseValues.ts';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { getUserScopedDataContext } from '../../supabase/userDataClient.ts';

const MAX_BOARD_IDS = 200;
const MAX_ID = 200;
const MAX_TITLE = 300;
const KINDS: readonly unknown[] = ['page', 'sheet', 'slides'];

type Failure = { success: false; error: string };

export async function copyItem(sent: unknown): Promise<ItemCopyAnswer> {
  const { kind, ...given } = recordOf(sent);
  const [itemId, targetBoardId, title] = [trimmed(given.itemId), trimmed(given.targetBoardId), trimmed(given.title)];
  const areIds = [itemId, targetBoardId].every((id) => id !== '' && id.length <= MAX_ID);
  // Slide documents are copied by way of their own store, which first sends what only this computer has.
  if ((kind !== 'page' && kind !== 'sheet') || !areIds || title.length > MAX_TITLE)
    return refusal('item_copy_input_invalid');
  const scope = authSessionProvider.captureAccountScope();
  const copy = { p_kind: kind, p_item_id: itemId, p_target_board_id: targetBoardId, p_title: title || null };
  const answer = await call('rpc_board_item_copy', copy, 'item_copy_failed');
  if (!answer.success) return answer;
  if (!authSessionProvider.isAccountScopeCurrent(scope)) return refusal('project_write_account_changed');
  const { id, boardId, title: name, teamBoard } = answer;
  const place = { boardId: String(boardId), teamBoard: teamBoard === true };
  return { success: true, item: { kind, id: String(id), title: trimmed(name), ...place } };
}

export async function listTrash(boardIds: unknown): Promise<{ success: true; items: TrashedItem[] } | Failure> {
  const given = typeof boardIds === 'string' ? [boardIds] : listOf(boardIds);
  const ids = new Set(given.flatMap((id) => trimmed(id) || []));
  if (ids.size === 0 || ids.size > MAX_BOARD_IDS) return refusal('item_trash_input_invalid');
  const answer = await call('rpc_board_item_trash_list', { p_board_ids: [...ids] }, 'item_trash_list_failed');
  if (!answer.success) return answer;
  return {
    success: true,
    items: listOf(answer.items)
      .map(recordOf)
      .flatMap((row) => trashedItemOf(row) ?? []),
  };
}

export async function restoreItem(kind: unknown, itemId: unknown): Promise<{ success: true } | Failure> {
  // Slide documents come back by way of their own store, which also keeps them on this computer.
  const isKnown = (kind === 'page' || kind === 'sheet') && typeof itemId === 'string' && itemId.trim() !== '';
  if (!isKnown) return refusal('item_restore_input_invalid');
  const answer = await call('rpc_board_item_restore', { p_kind: kind, p_item_id: itemId }, 'item_restore_failed');
  return answer.success ? { success: true } : answer;
}

async function call(
  procedure: string,
  parameters: LooseRecord,
  failure: string,
): Promise<Failure | (LooseRecord & { success: true })> {
  const account = await getUserScopedDataContext();
  if (account.error !== undefined) return refusal(account.error);
  if (!authSessionProvider.isAccountScopeCurrent(account.expectedAccountScope))
    return refusal('project_write_account_changed');
  const { data, error } = await account.client.rpc(procedure, parameters);
  if (error) throw error;
  const answer = recordOf(data);
  if (answer.success === true) return { ...answer, success: true };
  return refusal(typeof answer.error === 'string' && answer.error ? answer.error : failure);
}

function trashedItemOf(row: LooseRecord): TrashedItem | null {
  if (!KINDS.includes(row.kind) || typeof row.id !== 'string') return null;
  return {
    kind: row.kind as TrashedItem['kind'],
    id: row.id,
    boardId: String(row.boardId),
    title: typeof row.title === 'string' ? row.title : '',
    deletedAt: typeof row.deletedAt === 'string' ? row.deletedAt : null,
    restoreUntil: typeof row.restoreUntil === 'string' ? row.restoreUntil : null,
    teamBoard: row.teamBoard === true,
  };
}

function trimmed(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

function refusal(error: string): Failure {
  return { success: false, error };
}
