/*
 * Checks how access rights, project lists and share states are derived from loosely typed board
 * records. Most cases are table rows that pair an input with the fields expected from it, so a new
 * rule usually needs one more row. Small valid records are defined once, and each case changes
 * just the property under test. The last test runs the whole loading path against a mocked `rpc`,
 * including the split into batches and a failing call.
 */
import { expect, it, vi } from 'vitest';
import { mergeSharedProjectsInMemory, mergeTeamProjectsInMemory } from '../rows/projectLists.ts';
import { isBoardReadOnly } from './boardAccessMode.ts';
import { parseTeamAssetProtocolV2Flag, resolveBoardAuthority } from './boardAuthority.ts';
import { normalizeOwnedBoardShareStates, readOwnedBoardShareMetadata } from './boardShareMetadata.ts';
import {
  isCollaborationBodyAccessReceipt,
  isCollaborationBodyMode,
  isCollaborationOwnedMode,
  readBoardSharingMode,
} from './boardSharingMode.ts';

/**
 * The parameter has a default value, so its type includes undefined, which a table row must not
 * be.
 */
type Input = NonNullable<Parameters<typeof resolveBoardAuthority>[0]>;
/**
 * No field hints at sharing or a team, so this counts as owned, with the role "owner".
 */
const own = { id: 'b1' };
/**
 * `readOnly` is true although the role is editor. For a team board that flag doesn't decide about
 * editing; the collaboration state and controller do.
 */
const team = { id: 'b1', scopeType: 'team', accessRole: 'editor', readOnly: true };
/**
 * Writable but not synced: the user may edit, but closing could lose changes. Cases override
 * single fields, such as `synced` or `boardId`.
 */
const controller = { boardId: 'b1', scope: 'read-write', writable: true, blocked: false, synced: false };
/**
 * Agrees with `controller` on board and scope. Editing needs both to be writable as soon as a
 * state exists.
 */
const live = { boardId: 'b1', active: true, scope: 'read-write', status: 'saved', writable: true };

// The third element is partial, so a row names just the rights that its case is about. In
// "contradictory scopes", the controller says read-write and the state says readonly. That blocks
// editing, and it also blocks closing, because the two scopes must match.
it.each<[string, Input, Partial<ReturnType<typeof resolveBoardAuthority>>]>([
  [
    "the user's own board",
    { board: own },
    { ownership: 'owned', bodyAuthority: 'snapshot', canEdit: true, canUseLegacySave: true, canClose: true },
  ],
  [
    'an own board whose document is being connected',
    { board: own, collaborationState: { boardId: 'b1', status: 'connecting' } },
    { bodyAuthority: 'collaboration', canEdit: false, canUseLegacySave: false, canClose: false },
  ],
  [
    'a document with unsent edits',
    { board: own, collaborationController: controller },
    { canEdit: true, canClose: false },
  ],
  [
    'contradictory scopes',
    { board: own, collaborationController: controller, collaborationState: { ...live, scope: 'readonly' } },
    { canEdit: false, canClose: false },
  ],
  [
    'a controller of another board',
    { board: own, collaborationController: { ...controller, boardId: 'b2' } },
    { bodyAuthority: 'snapshot', canEdit: true },
  ],
  ['a membership of version 0', { board: { id: 'b1', membershipStateVersion: 0 } }, { role: 'viewer', canEdit: false }],
  ['a reviewer', { board: { id: 'b1', shareRole: 'reviewer' } }, { role: 'editor', ownership: 'shared' }],
  [
    'a reviewer in a folder with view access',
    { board: { id: 'b1', shareRole: 'reviewer' }, project: { shareRole: 'viewer' } },
    { role: 'viewer' },
  ],
  ['a board in the shared folder', { board: { id: 'b1', boardFolderId: '__shared_with_me__' } }, { role: 'viewer' }],
  ['a team board without a document yet', { board: team }, { role: 'editor', canEdit: false, canManageMembers: false }],
  [
    'a team board with its document',
    { board: team, collaborationController: { ...controller, synced: true }, collaborationState: live },
    { canEdit: true, canClose: true, canUseLegacySave: false },
  ],
  ['contradictory team roles', { board: team, project: { accessRole: 'admin' } }, { role: null, canEdit: false }],
  [
    'an external editor',
    { board: { id: 'b1', accessMode: 'team-external-collaboration', accessRole: 'external_editor' } },
    { role: 'external_editor', canManageMembers: false },
  ],
  [
    'an external editor with a team role',
    {
      board: { id: 'b1', accessMode: 'team-external-collaboration', accessRole: 'external_editor', orgRole: 'editor' },
    },
    { role: null },
  ],
  [
    'a board without id',
    { board: {} },
    { canEdit: false, canUseLegacySave: false, canClose: true, canManageMembers: true },
  ],
])('determines the access rights for %s', (_case, input, expected) => {
  // `toMatchObject` ignores fields that the row leaves out. `toEqual` would demand the complete
  // authority in each row.
  expect(resolveBoardAuthority(input)).toMatchObject(expected);
});

it("does not list shared boards among the user's own boards", () => {
  // Values that aren't records must give false instead of throwing.
  expect([null, 4, 'b'].some((board) => isBoardReadOnly(board as never))).toBe(false);
  // Placed inside an own project below, to show that a team board is removed from there too.
  const teamBoard = { id: 'b2', accessMode: 'team-collaboration' };
  const held = [
    { id: 'own', boards: [{ id: 'b1' }, teamBoard] },
    { id: 'shared-old', accessMode: 'shared-read-only' },
    { id: 'team-old', scopeType: 'team' },
  ];
  const ids = (projects: { id: string }[]) => projects.map(({ id }) => id);
  // The new shared list replaces the shared project held before, while own and team projects stay.
  // The expected order also fixes that shared projects come before team projects.
  expect(
    ids(mergeSharedProjectsInMemory<{ id: string }>(held, [{ id: 'shared-new', readOnly: true } as never])),
  ).toEqual(['own', 'shared-new', 'team-old']);
  const merged = mergeTeamProjectsInMemory<{ id: string; boards?: unknown }>(held, [
    { id: 'team-new', scopeType: 'team' } as never,
  ]);
  expect(ids(merged)).toEqual(['own', 'shared-old', 'team-new']);
  // `b2` is gone from the own project, since team boards belong to the team list.
  expect(merged[0]?.boards).toEqual([{ id: 'b1' }]);
});

it('distinguishes who stores the content from who may access it', () => {
  // While a board is "preparing", collaboration already owns it, but its content isn't stored
  // there yet.
  expect([isCollaborationOwnedMode('preparing'), isCollaborationBodyMode('preparing')]).toEqual([true, false]);
  expect(isCollaborationBodyAccessReceipt({ sharingEnabled: true, sharingMode: 'private' })).toBe(true);
  // A null in the camelCase field doesn't hide the value of the snake_case field.
  expect(readBoardSharingMode({ collaborationSharingMode: null, collaboration_sharing_mode: 'solo' })).toBe('solo');
  // The flag isn't trimmed: " 1" is neither "1" nor "0", so it is an error and not "ON".
  expect(parseTeamAssetProtocolV2Flag({ present: true, value: ' 1' })).toBe('configuration-invalid');
});

/**
 * A row that passes all checks, with 0 as the lowest valid version. `more` comes last so that it
 * can override any field.
 */
const ready = (id: string, more = {}) => ({
  board_id: id,
  status: 'ready',
  sharing_mode: 'private',
  sharing_state_version: 0,
  ...more,
});
/**
 * Gives one entry per requested board, in the order a, b. Confirmed boards have no reason, so
 * their status appears instead.
 */
const reasons = (rows: unknown) =>
  [...normalizeOwnedBoardShareStates(['a', 'b'], rows).values()].map(({ status, reason }) => reason ?? status);

// Two kinds of failure are distinguished. A wrong order or an unknown board rejects both boards,
// while a row with bad content rejects only its own board and leaves b as "missing-receipt".
it.each([
  ['rows out of order', [ready('b'), ready('a')], ['receipt-invalid', 'receipt-invalid']],
  ['a missing row', [ready('b')], ['missing-receipt', 'confirmed']],
  ['a row without a board', [ready('c')], ['receipt-invalid', 'receipt-invalid']],
  [
    'a mode of a newer version',
    [ready('a', { sharing_mode: 'public' })],
    ['sharing-mode-unsupported', 'missing-receipt'],
  ],
  ['a blank mode', [ready('a', { sharing_mode: ' ' })], ['receipt-invalid', 'missing-receipt']],
  ['a version as a string', [ready('a', { sharing_state_version: '3' })], ['receipt-invalid', 'missing-receipt']],
  ['a missing board with a mode', [ready('a', { status: 'not_found' })], ['receipt-invalid', 'missing-receipt']],
])('rejects share states with %s', (_case, rows, expected) => {
  expect(reasons(rows)).toEqual(expected);
});

it('requests 150 boards at a time and keeps other results if one call fails', async () => {
  // One more than fits into a request, so b150 ends up alone in the second one.
  const rows = Array.from({ length: 151 }, (_, index) => ({ id: `b${index}` }));
  // The first call echoes the requested ids as valid rows in the same order. The second one
  // resolves with an error instead of rejecting.
  const rpc = vi
    .fn()
    .mockImplementationOnce(async (_name, { p_board_ids: ids }) => ({ data: ids.map((id: string) => ready(id)) }))
    .mockResolvedValueOnce({ data: null, error: { code: 'PGRST500' } });
  // The repeated row and the row without id must not be requested, so 151 ids remain.
  const states = await readOwnedBoardShareMetadata({ rpc }, [...rows, rows[0], {}]);
  expect(rpc.mock.calls.map(([, { p_board_ids: ids }]) => ids.length)).toEqual([150, 1]);
  expect(states.get('b149')).toMatchObject({ status: 'confirmed', sharingMode: 'private' });
  // The code of the error becomes the reason, and b149 from the first call stays confirmed.
  expect(states.get('b150')).toMatchObject({ status: 'unavailable', reason: 'PGRST500' });
});
