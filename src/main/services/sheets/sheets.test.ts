import { describe, expect, it, test } from 'vitest';
import { jsonbTextBytes } from '../../../shared/office/snapshotSize.ts';
import type { LeaseAccount } from '../pages/heldLeases.ts';
import { clientAnswering, type TestAnswer } from '../project/testClient.ts';
import { createSheetsRepository } from './sheetsRepository.ts';

const SHEET = 'sheet_12345678';
const snapshot = { sheetOrder: [], sheets: {} };

function setUp(answers: Record<string, TestAnswer> = {}) {
  const row = { id: SHEET, boardId: 'b', title: 'Costs', revision: 3, snapshotBytes: 30 };
  const { client, calls } = clientAnswering(({ name }) => {
    if (answers[name]) return answers[name];
    if (name === 'rpc_sheet_edit_acquire') return { success: true, granted: true, leaseToken: 'secret' };
    return { success: true, sheet: row };
  });
  const account = { client, userId: 'u', expectedAccountScope: { userId: 'u', generation: 1 } };
  const sheets = createSheetsRepository({
    openAccount: async () => account as unknown as LeaseAccount,
    isScopeCurrent: () => true,
  });
  const sent = (name: string) => calls.filter((call) => call.name === name).map(({ body }) => body);
  return { sheets, sent, calls };
}

test.each([
  [{ a: 1, b: [1, 2] }, '{"a": 1, "b": [1, 2]}'],
  [{ a: 'x:y,"z"\\' }, '{"a": "x:y,\\"z\\"\\\\"}'],
  [{ 가: '나' }, '{"가": "나"}'],
])('counts %j as the database formats it', (value, printed) => {
  expect(jsonbTextBytes(value)).toBe(Buffer.byteLength(printed));
});

describe('sheets', () => {
  it('are changed only by the window with the lease, whose token stays in the main process', async () => {
    const { sheets, sent } = setUp();
    const save = (windowId: string) => sheets.saveSnapshot({ sheetId: SHEET, snapshot, revision: 3 }, windowId);
    expect(await save('A')).toMatchObject({ error: 'sheet_edit_lease_lost' });
    expect(JSON.stringify(await sheets.acquireEdit(SHEET, 'A'))).not.toContain('secret');
    expect(await save('B')).toMatchObject({ error: 'sheet_edit_lease_lost' });
    expect(await save('A')).toMatchObject({ success: true, sheet: { title: 'Costs' } });
    expect(sent('rpc_sheet_mutate_locked')).toMatchObject([{ p_lease_token: 'secret', p_expected_revision: 3 }]);
  });

  it('are not sent if the server would refuse them', async () => {
    const { sheets, calls } = setUp();
    const save = (value: unknown, revision: unknown = 0) =>
      sheets.saveSnapshot({ sheetId: SHEET, snapshot: value, revision }, 'A');
    expect(await save({ t: 'x'.repeat(2_097_144) })).toEqual({
      success: false,
      error: 'sheet_too_large',
      bytes: 2_097_153,
    });
    expect(await save([])).toMatchObject({ error: 'sheet_snapshot_invalid' });
    expect(await save(snapshot, '3')).toMatchObject({ error: 'sheet_revision_required' });
    expect(await sheets.createSheet({ boardId: 'b', snapshot }, 'A')).toMatchObject({
      error: 'sheet_create_input_required',
    });
    expect(calls).toEqual([]);
  });

  it('are read without tabs that are only in their order', async () => {
    const stored = { sheetOrder: ['gone', 'a', 'toString'], sheets: { a: { name: 'Costs' } } };
    const { sheets } = setUp({ rpc_sheet_get: { success: true, sheet: { id: SHEET, snapshot: stored } } });
    expect(await sheets.getSheet(SHEET)).toMatchObject({ sheet: { snapshot: { ...stored, sheetOrder: ['a'] } } });
  });

  it('report who edits them, and the current revision after a refused save', async () => {
    const { sheets } = setUp({
      rpc_sheet_edit_acquire: { success: true, granted: false, locked: true, error: 'sheet_edit_locked' },
      rpc_sheet_edit_status: { success: true, holderDisplayName: '민지', holderEmail: 'minji@example.com' },
    });
    expect(await sheets.acquireEdit(SHEET, 'A')).toMatchObject({
      locked: true,
      holderProfile: { displayName: '민지', email: 'minji@example.com' },
    });
    const stale = setUp({
      rpc_sheet_mutate_locked: { success: false, error: 'sheet_revision_conflict', revision: 4 },
    });
    await stale.sheets.acquireEdit(SHEET, 'A');
    expect(await stale.sheets.saveSnapshot({ sheetId: SHEET, snapshot, revision: 3 }, 'A')).toEqual({
      success: false,
      error: 'sheet_revision_conflict',
      revision: 4,
    });
  });

  it.each([
    [0, 200],
    ['abc', 200],
    [500, 200],
    [-3, 1],
  ])('are listed with the limit %j as %j', async (limit, asked) => {
    const { sheets, sent } = setUp();
    await sheets.listSheets({ boardIds: ['b', 'b'], limit, before: { id: SHEET } });
    expect(sent('rpc_sheet_list')).toMatchObject([{ p_board_ids: ['b'], p_limit: asked, p_before_id: null }]);
  });

  it('return cards for at most 20 valid ids, and name deleted ones only if they were requested', async () => {
    const { sheets, sent } = setUp({
      rpc_board_card_targets_deleted: { success: true, officeFiles: ['office_1', 'x'] },
    });
    const ids = Array.from({ length: 21 }, (_, index) => `sheet_${index}_1234`);
    expect(await sheets.markPlaced('b', ids, false)).toMatchObject({ error: 'sheet_placement_input_invalid' });
    await sheets.markPlaced('b', [...ids.slice(1), '!', ''], 'true');
    expect(sent('rpc_sheet_mark_placed')).toMatchObject([{ p_sheet_ids: ids.slice(1), p_card_removed: false }]);
    expect(await sheets.cardTargetsDeleted({ boardId: 'b', officeFileIds: ['office_1'] })).toEqual({
      success: true,
      sheets: [],
      officeFiles: ['office_1'],
      pages: [],
      slides: [],
    });
  });
});
