/** The sheets of boards, which are stored only on the server. A save names the revision on which it is based. */
import { randomUUID } from 'node:crypto';
import type { SheetEditLease, SheetFailure, SheetRecord, SheetsCalls } from '../../../shared/channels/sheets.ts';
import { MAX_SHEET_BYTES } from '../../../shared/limits.ts';
import { jsonbTextBytes } from '../../../shared/office/snapshotSize.ts';
import { isRecord, type LooseRecord, listOf, recordOf } from '../../../shared/records/looseValues.ts';
import {
  callProcedure,
  codeOrNull,
  createHeldLeases,
  type Failure,
  type LeaseAccount,
  type LeaseParts,
  refusal,
} from '../pages/heldLeases.ts';
import { publicLease } from './sheetEditLease.ts';
import { isSheetId, listEntriesOf, pendingSheetsOf, sheetIdsOf, sheetRecordOf, sheetTitle } from './sheetRecords.ts';

const MAX_LIST_BOARDS = 500;
const MAX_LIST = 200;
const MAX_IDS = 200;
const MAX_PLACED = 20;
const BOARD_ID = /^[A-Za-z0-9_-]{1,200}$/;

type Answer<Name extends keyof SheetsCalls> = Promise<SheetsCalls[Name]['answer']>;
type Change = { operation: 'title' | 'snapshot' | 'soft_delete'; value?: unknown; expectedRevision?: number };

export function createSheetsRepository(parts: LeaseParts = {}) {
  const held = createHeldLeases('sheet', parts);
  /** Identifies this run's claims of pending sheets. */
  const placementSessionId = randomUUID();

  async function forSheet<Result>(
    sheetId: unknown,
    task: (account: LeaseAccount, id: string) => Promise<Result>,
  ): Promise<Result | Failure> {
    if (typeof sheetId !== 'string' || !sheetId) return refusal('sheet_id_required');
    const account = await held.accountOf();
    return 'success' in account ? account : task(account, sheetId);
  }

  async function ask(
    procedure: string,
    parameters: LooseRecord,
    failure: string,
  ): Promise<(LooseRecord & { success: true }) | Failure> {
    const account = await held.accountOf();
    if ('success' in account) return account;
    const answer = await callProcedure(account, procedure, parameters);
    return answer.success === true ? { ...answer, success: true } : refusal(codeOrNull(answer.error) ?? failure);
  }

  const change = (sheetId: unknown, windowId: string, wanted: Change) =>
    forSheet(sheetId, async (account, id): Promise<{ success: true; sheet: SheetRecord } | SheetFailure> => {
      const answer = await held.mutate(account, id, windowId, wanted);
      if (!answer) return refusal('sheet_edit_lease_lost');
      if (answer.success !== true) return failureOf(answer, 'sheet_mutation_failed');
      return { success: true, sheet: sheetRecordOf(recordOf(answer.sheet)) };
    });

  return {
    async createSheet({ sheetId, boardId, title, snapshot }: LooseRecord, windowId: string): Answer<'sheets:create'> {
      if (!isSheetId(sheetId) || !boardId) return refusal('sheet_create_input_required');
      const invalid = refusalOfSnapshot(snapshot);
      if (invalid) return invalid;
      return forSheet(sheetId, async (account, id) => {
        const request = { p_board_id: boardId, p_title: sheetTitle(title), p_snapshot: snapshot };
        const { answer, created } = await held.createWithLease(account, id, windowId, request);
        if (!created) return failureOf({ ...answer, revision: null }, 'sheet_create_failed');
        const lease = publicLease({ ...created.lease, success: true });
        return { success: true as const, sheet: sheetRecordOf(created.item), lease };
      });
    },

    getSheet: (sheetId: unknown): Answer<'sheets:get'> =>
      forSheet(sheetId, async (account, id) => {
        const answer = await callProcedure(account, 'rpc_sheet_get', { p_sheet_id: id });
        if (answer.success !== true || !isRecord(answer.sheet))
          return refusal(codeOrNull(answer.error) ?? 'sheet_not_found');
        return { success: true as const, sheet: sheetRecordOf(answer.sheet) };
      }),

    async saveSnapshot({ sheetId, snapshot, revision }: LooseRecord, windowId: string): Answer<'sheets:save'> {
      const invalid = refusalOfSnapshot(snapshot);
      if (invalid) return invalid;
      if (!Number.isSafeInteger(revision) || Number(revision) < 0) return refusal('sheet_revision_required');
      return change(sheetId, windowId, {
        operation: 'snapshot',
        value: snapshot,
        expectedRevision: Number(revision),
      });
    },

    renameSheet: (sheetId: unknown, title: unknown, windowId: string): Answer<'sheets:rename'> =>
      change(sheetId, windowId, { operation: 'title', value: sheetTitle(title) }),

    deleteSheet: (sheetId: unknown, windowId: string): Answer<'sheets:delete'> =>
      change(sheetId, windowId, { operation: 'soft_delete' }),

    acquireEdit: (sheetId: unknown, windowId: string): Promise<SheetEditLease | Failure> =>
      forSheet(sheetId, async (account, id) => {
        const answer = await held.acquire(account, id, windowId);
        const isByOther = answer.error === 'sheet_edit_locked' && answer.heldByCurrentUser !== true;
        return publicLease(answer, isByOther ? await held.status(account, id) : answer);
      }),

    editStatus: (sheetId: unknown): Promise<SheetEditLease | Failure> =>
      forSheet(sheetId, async (account, id) => publicLease(await held.status(account, id))),

    renewEdit: (sheetId: unknown, windowId: string): Promise<SheetEditLease | Failure> =>
      forSheet(sheetId, async (account, id) => {
        const answer = await held.renew(account, id, windowId);
        return answer ? publicLease({ ...answer, granted: answer.success }) : refusal('sheet_edit_lease_lost');
      }),

    releaseEdit: (sheetId: unknown, windowId: string) =>
      forSheet(sheetId, (account, id) => held.release(account, id, windowId)),

    async pendingPlacements(boardId: unknown): Answer<'sheets:pending-placements'> {
      if (!boardId) return refusal('board_id_required');
      const request = { p_board_id: boardId, p_session_id: placementSessionId };
      const answer = await ask('rpc_sheet_pending_placements_v2', request, 'sheet_pending_placements_failed');
      return answer.success ? { success: true, sheets: pendingSheetsOf(answer.sheets) } : answer;
    },

    async markPlaced(boardId: unknown, sheetIds: unknown, cardRemoved: unknown): Answer<'sheets:mark-placed'> {
      const ids = listOf(sheetIds).filter(isSheetId);
      if (!boardId || ids.length === 0 || ids.length > MAX_PLACED) return refusal('sheet_placement_input_invalid');
      const request = { p_board_id: boardId, p_sheet_ids: ids, p_card_removed: cardRemoved === true };
      const answer = await ask('rpc_sheet_mark_placed', request, 'sheet_mark_placed_failed');
      return answer.success ? { success: true, placed: Number(answer.placed) || 0 } : answer;
    },

    async listSheets({ boardIds, before, limit }: LooseRecord): Answer<'sheets:list'> {
      const ids = new Set(listOf(boardIds).filter((id) => typeof id === 'string' && id !== ''));
      if (!Array.isArray(boardIds) || ids.size > MAX_LIST_BOARDS) return refusal('sheet_list_input_invalid');
      if (ids.size === 0) return { success: true, sheets: [], more: false };
      const { id, updatedAt } = recordOf(before);
      const isAfter = isSheetId(id) && typeof updatedAt === 'string' && updatedAt !== '';
      const answer = await ask(
        'rpc_sheet_list',
        {
          p_board_ids: [...ids],
          p_before_updated_at: isAfter ? updatedAt : null,
          p_before_id: isAfter ? id : null,
          p_limit: Math.min(MAX_LIST, Math.max(1, Math.trunc(Number(limit)) || MAX_LIST)),
        },
        'sheet_list_failed',
      );
      if (!answer.success) return answer;
      return { success: true, sheets: listEntriesOf(answer.sheets), more: answer.more === true };
    },

    async sheetStates(sheetIds: unknown): Answer<'sheets:states'> {
      const ids = sheetIdsOf(sheetIds);
      if (ids.length === 0 || ids.length > MAX_IDS) return refusal('sheet_states_input_invalid');
      const answer = await ask('rpc_sheet_states', { p_sheet_ids: ids }, 'sheet_states_failed');
      if (!answer.success) return answer;
      const states = listOf(answer.states)
        .map(recordOf)
        .flatMap(({ id, deleted }) => (isSheetId(id) && ids.includes(id) ? [{ id, deleted: deleted === true }] : []));
      return { success: true, states };
    },

    async cardTargetsDeleted({ boardId, ...given }: LooseRecord): Answer<'sheets:card-targets-deleted'> {
      const asked = {
        sheets: sheetIdsOf(given.sheetIds),
        officeFiles: sheetIdsOf(given.officeFileIds),
        pages: sheetIdsOf(given.pageIds),
        slides: sheetIdsOf(given.slideIds),
      };
      const counts = Object.values(asked).map(({ length }) => length);
      const isBoard = typeof boardId === 'string' && BOARD_ID.test(boardId);
      if (!isBoard || Math.max(...counts) === 0 || Math.max(...counts) > MAX_IDS)
        return refusal('card_targets_input_invalid');
      const request = {
        p_board_id: boardId,
        p_sheet_ids: asked.sheets,
        p_office_file_ids: asked.officeFiles,
        p_page_ids: asked.pages,
        p_slide_ids: asked.slides,
      };
      const answer = await ask('rpc_board_card_targets_deleted', request, 'card_targets_failed');
      if (!answer.success) return answer;
      const deleted = (kind: keyof typeof asked) => listOf(answer[kind]).filter((id) => asked[kind].includes(`${id}`));
      return {
        success: true,
        sheets: deleted('sheets').map(String),
        officeFiles: deleted('officeFiles').map(String),
        pages: deleted('pages').map(String),
        slides: deleted('slides').map(String),
      };
    },

    clearLocal: held.clearLocal,
  };
}

/** Checks the limits before sending, so that a workbook that the server would refuse is not transferred. */
function refusalOfSnapshot(snapshot: unknown): SheetFailure | null {
  if (!isRecord(snapshot)) return refusal('sheet_snapshot_invalid');
  const bytes = jsonbTextBytes(snapshot);
  return bytes > MAX_SHEET_BYTES ? { ...refusal('sheet_too_large'), bytes } : null;
}

function failureOf({ error, revision, bytes }: LooseRecord, failure: string): SheetFailure {
  return {
    ...refusal(codeOrNull(error) ?? failure),
    ...(Number.isSafeInteger(revision) && { revision: Number(revision) }),
    ...(Number.isSafeInteger(bytes) && { bytes: Number(bytes) }),
  };
}
