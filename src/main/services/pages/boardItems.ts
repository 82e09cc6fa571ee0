/** Copies board items, and restores deleted ones, which the server keeps for 30 days. */

import type { CopiedItem, ItemCopyAnswer } from '../../../shared/channels/itemCopy.ts';
import type { BoardItemKind, TrashedItem } from '../../../shared/channels/itemTrash.ts';
import { type LooseRecord, listOf, recordOf } from '../../../shared/records/looseValues.ts';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { getUserScopedDataContext } from '../../supabase/userDataClient.ts';
import { callWithKey, createRequestKeys } from '../../utils/requestKeys.ts';
import { drawingDocuments, forgetSlideLists } from '../drawing/drawingDocuments.ts';
import { uploadOfficeSaves } from '../office/officeFileSession.ts';
import { findUnsyncedCopies } from '../office/workingCopies.ts';

/**
 * Applies after blank and repeated ids are removed.
 */
const MAX_BOARD_IDS = 200;
const MAX_ID = 200;
const MAX_TITLE = 300;
/**
 * The element type `unknown` lets `includes` test any value, while `satisfies` still checks that
 * each entry is a valid kind.
 */
const KINDS: readonly unknown[] = ['page', 'sheet', 'slides'] satisfies BoardItemKind[];

type Failure = { success: false; error: string };

const withRequestKey = createRequestKeys();

/**
 * Checks the input, then takes one of two ways: slides go to the drawing service, pages and sheets
 * to a server procedure. Both ways end in `copiedItem`, so callers get the same shape for each
 * kind.
 */
export async function copyItem(sent: unknown): Promise<ItemCopyAnswer> {
  const { kind, ...given } = recordOf(sent);
  const [itemId, targetBoardId, title] = [trimmed(given.itemId), trimmed(given.targetBoardId), trimmed(given.title)];
  // Lengths are measured after trimming: an id of 200 characters passes, one of 201 is refused. A
  // missing title becomes an empty text here and is sent as null, but a title that is too long is
  // refused, not cut.
  const areIds = [itemId, targetBoardId].every((id) => id !== '' && id.length <= MAX_ID);
  if (!isItemKind(kind) || !areIds || title.length > MAX_TITLE) return refusal('item_copy_input_invalid');
  // The trimmed values come after the spread, so that they replace the raw ones in `given`.
  if (kind === 'slides') return copySlides({ ...given, id: itemId, targetBoardId, title: title || null });
  // Captured before the first wait, so that the check after the server call can notice a change of
  // account in between.
  const scope = authSessionProvider.captureAccountScope();
  if (kind === 'page' && (await linkToUnsyncedFiles([itemId], targetBoardId))) return refusal('item_copy_unsent');
  const copy = { p_kind: kind, p_item_id: itemId, p_target_board_id: targetBoardId, p_title: title || null };
  // The user id is passed along with the copy when the key is requested, but the procedure itself
  // receives only `copy` and the key.
  const answer = await withRequestKey({ ...copy, userId: scope?.userId }, (p_key) =>
    callItemProcedure('rpc_board_item_copy', { ...copy, p_key }, 'item_copy_failed'),
  );
  if (!answer.success) return answer;
  // The server has already made the copy at this point. The refusal keeps its details from being
  // returned under another account.
  if (!authSessionProvider.isAccountScopeCurrent(scope)) return refusal('project_write_account_changed');
  return { success: true, item: copiedItem(kind, answer) };
}

/**
 * In another project, pages get copies of the office files that they link to. Returns true if some of these have edits that
 * could not be uploaded. Otherwise, the copies would silently be older versions. Files that are copied themselves don't
 * count, because the user was already asked about them.
 */
export async function linkToUnsyncedFiles(documentIds: readonly string[], targetBoardId: string): Promise<boolean> {
  // Must come before the search below, so that the search finds only what could not be uploaded.
  // The result of the upload isn't needed, because the remaining copies decide.
  await uploadOfficeSaves();
  const unsynced = await findUnsyncedCopies(authSessionProvider.captureAccountScope().userId ?? '');
  if (unsynced.length === 0) return false;
  const account = await getUserScopedDataContext();
  // If the pages can't be read, it is unknown what they link to. The answer is then true, which
  // makes the callers refuse the copy.
  if (account.error !== undefined) return true;
  // Pages that are already in the target project are left out, so unsynced files don't hold up a
  // copy within one project.
  const pages = account.client.from('pages').select('content').in('id', documentIds).neq('board_id', targetBoardId);
  const { data, error } = await pages;
  if (error) return true;
  const text = JSON.stringify(data);
  // Searching the JSON text finds a link at any depth of the content. The quotes make the whole id
  // match: `"office_1"` is not found in `"office_12"`.
  return unsynced.some(({ fileId }) => !documentIds.includes(fileId) && text.includes(`"${fileId}"`));
}

/** Copies through the service for drawing documents, which first sends local changes to the server. */
async function copySlides(request: LooseRecord): Promise<ItemCopyAnswer> {
  const reply = await (await drawingDocuments()).copyDocument(request);
  if (!reply.ok) return refusal(reply.error);
  const item = copiedItem('slides', recordOf(reply.item));
  // Uses the project that the reply names, and runs only after a successful copy.
  await forgetSlideLists(item.boardId);
  return { success: true, item };
}

function copiedItem(kind: BoardItemKind, { id, boardId, title, teamBoard }: LooseRecord): CopiedItem {
  return { kind, id: String(id), boardId: String(boardId), title: trimmed(title), teamBoard: teamBoard === true };
}

export async function listTrash(boardIds: unknown): Promise<{ success: true; items: TrashedItem[] } | Failure> {
  const given = typeof boardIds === 'string' ? [boardIds] : listOf(boardIds);
  // An empty text becomes an empty list, which `flatMap` drops, and the set removes duplicates:
  // `[' a ', 'a', '', 7]` leaves only `a`.
  const ids = new Set(given.flatMap((id) => trimmed(id) || []));
  if (ids.size === 0 || ids.size > MAX_BOARD_IDS) return refusal('item_trash_input_invalid');
  const answer = await callItemProcedure(
    'rpc_board_item_trash_list',
    { p_board_ids: [...ids] },
    'item_trash_list_failed',
  );
  if (!answer.success) return answer;
  // Rows that `trashedItemOf` can't use are skipped, so one bad row doesn't fail the whole list.
  return {
    success: true,
    items: listOf(answer.items)
      .map(recordOf)
      .flatMap((row) => trashedItemOf(row) ?? []),
  };
}

/**
 * For slides, the other fields of the request are passed on to the drawing service. Pages and
 * sheets send only their kind and id.
 */
export async function restoreItem(sent: unknown): Promise<{ success: true } | Failure> {
  const { kind, itemId, ...given } = recordOf(sent);
  if (!isItemKind(kind) || trimmed(itemId) === '') return refusal('item_restore_input_invalid');
  if (kind === 'slides') {
    // Restore through the service for drawing documents, because the deletion may not have been sent yet.
    const reply = await (await drawingDocuments()).restoreFromTrash({ ...given, id: itemId });
    return reply.ok ? { success: true } : refusal(reply.error);
  }
  const answer = await callItemProcedure(
    'rpc_board_item_restore',
    { p_kind: kind, p_item_id: itemId },
    'item_restore_failed',
  );
  return answer.success ? { success: true } : answer;
}

/**
 * Failures take two ways: an error of the call itself is thrown, while a refusal by the procedure
 * is returned with its own code, or with `failure` if it gives none.
 */
export async function callItemProcedure(
  procedure: string,
  parameters: LooseRecord,
  failure: string,
): Promise<Failure | (LooseRecord & { success: true })> {
  const account = await getUserScopedDataContext();
  if (account.error !== undefined) return refusal(account.error);
  // Another user may have signed in while the account was being opened, so this is checked before
  // anything is sent.
  if (!authSessionProvider.isAccountScopeCurrent(account.expectedAccountScope))
    return refusal('project_write_account_changed');
  const { data, error } = await callWithKey(account.client, procedure, parameters);
  if (error) throw error;
  const answer = recordOf(data);
  // Only the exact value `true` counts as success. Setting it again after the spread gives the
  // result its literal type.
  if (answer.success === true) return { ...answer, success: true };
  return refusal(typeof answer.error === 'string' && answer.error ? answer.error : failure);
}

/**
 * A row needs a known kind and a text id. Other fields fall back to an empty or null value instead
 * of costing the row.
 */
function trashedItemOf(row: LooseRecord): TrashedItem | null {
  if (!isItemKind(row.kind) || typeof row.id !== 'string') return null;
  return {
    kind: row.kind,
    id: row.id,
    boardId: String(row.boardId),
    title: typeof row.title === 'string' ? row.title : '',
    deletedAt: typeof row.deletedAt === 'string' ? row.deletedAt : null,
    restoreUntil: typeof row.restoreUntil === 'string' ? row.restoreUntil : null,
    teamBoard: row.teamBoard === true,
  };
}

function isItemKind(value: unknown): value is BoardItemKind {
  return KINDS.includes(value);
}

/**
 * Turns anything but text into an empty text, so that one comparison covers missing, wrong and
 * blank values.
 */
function trimmed(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

function refusal(error: string): Failure {
  return { success: false, error };
}
