/*
 * Exercises sharing from the single request up to the whole flow of making a board shared and
 * private again. The first tests pass a fake client and check which receipts are accepted. The
 * later ones build the sharing object on a test window, whose answers are looked up by channel
 * name and can be replaced during a test, and record the requested modes in order. The last ones
 * cover the list of shared projects and the search and invitation of people for a folder.
 */
import { describe, expect, it, vi } from 'vitest';
import { BOARD_BODY_FIELDS } from '../../../shared/board/rows/boardBodyLoadState.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import type { ActionParts } from '../actions/actionParts.ts';
import { createTestWindow } from '../testWindow.ts';
import { checkScopeChangeReceipt } from './boardAccess.ts';
import {
  type BoardShareClient,
  fetchBoardSelfLeaveSnapshot,
  sendBoardSharePreparation,
  sendBoardShareRevoke,
} from './boardShareClient.ts';
import { createBoardSharing } from './boardSharing.ts';
import { folderPeople } from './people.ts';
import { refreshSharedProjects } from './sharedProjects.ts';
import { buildSharePreparationBody, resolveSharePreparationOperationId } from './sharePreparation.ts';

/**
 * Serves as a well-formed operation id and invitation id. An id such as 'x' is rejected as invalid
 * input.
 */
const ID = '3f2c8a52-8d5e-4b1a-9c3d-0123456789ab';
const answering = (answer: object) => vi.fn(async () => answer);

describe('preparing a board for sharing', () => {
  const scope = { operationId: ID, boardId: 'b', projectId: 'p', boardRevision: 3 };
  const input = { ...scope, accountUserId: 'u', expectedSharingStateVersion: 0, snapshot: { nodes: [] } };
  const receipt = {
    success: true,
    phase: 'requested',
    ...scope,
    expectedBoardRevision: 3,
    documentReady: false,
    resumable: true,
  };
  // Returns the spy next to the pending receipt, so a test can check the outcome and also whether
  // a request went out.
  const prepare = (answer: object, more = {}) => {
    const send = answering(answer);
    return { send, receipt: sendBoardSharePreparation({ ...input, ...more }, { startBoardSharePreparation: send }) };
  };

  it('accepts only an answer that belongs to the request', async () => {
    await expect(prepare(receipt).receipt).resolves.toEqual(receipt);
    // Each entry spoils one field of an otherwise valid receipt. For example, boardRevision 2
    // contradicts the 3 that was requested.
    const wrong = [{ boardId: 'x' }, { boardRevision: 2 }, { expectedBoardRevision: 4 }, { phase: 'complete' }];
    for (const more of wrong) {
      await expect(prepare({ ...receipt, ...more }).receipt).rejects.toThrow('board_share_preparation_receipt_invalid');
    }
    await expect(prepare({ success: false, error: 'board_share_prepare_timeout' }).receipt).rejects.toThrow(
      'board_share_prepare_timeout',
    );
  });

  it('rejects invalid input without sending it', async () => {
    const foreign = prepare(receipt, { canvasId: 'cv1_other' });
    await expect(foreign.receipt).rejects.toThrow('board_share_canvas_id_invalid');
    const broken = prepare(receipt, { operationId: 'x' });
    await expect(broken.receipt).rejects.toThrow('board_share_preparation_input_invalid');
    // Both lists of calls must be empty: the errors have to come from the check of the input,
    // before the client is used.
    expect([foreign.send.mock.calls, broken.send.mock.calls]).toEqual([[], []]);
  });
});

it('shares a board only if its content is complete', () => {
  // Empty objects are enough, because the builder copies the fields without looking into them. The
  // board has no schemaVersion, so the default of 1 is filled in, and its id is left out of the
  // body.
  const body = Object.fromEntries(BOARD_BODY_FIELDS.map((field) => [field, {}]));
  expect(buildSharePreparationBody({ id: 'b', ...body })).toEqual({ schemaVersion: 1, ...body });
  // Without planning, one required key is absent, which is a different refusal from a body that
  // was not loaded at all.
  const { planning: _, ...partly } = body;
  expect(() => buildSharePreparationBody(partly)).toThrow('board_share_prepare_board_body_incomplete');
  expect(() => buildSharePreparationBody({ ...body, bodyLoaded: false })).toThrow('body_unavailable');
});

it('continues a preparation that the server is working on, and otherwise starts a new one', () => {
  const resolve = (phase: string) => resolveSharePreparationOperationId({ phase, operationId: 'old' }, () => 'new');
  // The first two phases keep the old id, so the server can recognize the running operation. The
  // other two are not continued and take the id from the callback.
  expect(['requested', 'document_bootstrap', 'failed', 'complete'].map(resolve)).toEqual(['old', 'old', 'new', 'new']);
});

it.each([
  ['a newer revision', { boardRevision: 5 }, { success: true, observedProjectId: 'p', observedRevision: 5 }],
  ['another folder', { projectId: 'q' }, { success: true, observedProjectId: 'q', observedRevision: 4 }],
  ['nothing new', {}, { code: 'scope-change-unproven' }],
  ['ready elsewhere', { status: 'ready', projectId: 'q' }, { code: 'scope-change-ready-project-mismatch' }],
  ['another board', { boardId: 'x', boardRevision: 5 }, { code: 'scope-change-receipt-invalid' }],
])('a board that moved on: %s', (_case, change, proof) => {
  // The unchanged receipt equals what the caller expected, project p at revision 4, so it proves
  // nothing. Each row overrides a part of it. The last row has the higher revision 5, but it
  // belongs to another board and therefore doesn't count.
  const receipt = { status: 'scope_changed', boardId: 'b', projectId: 'p', boardRevision: 4, ...change };
  const checked = checkScopeChangeReceipt({ boardId: 'b', expectedProjectId: 'p', expectedRevision: 4, receipt });
  expect(checked).toMatchObject(proof);
});

it('revokes an invitation without a state version, and accepts only an answer for that member', async () => {
  const revoke = answering({
    success: true,
    status: 'invite_revoked',
    boardId: 'b',
    memberUserId: 'm',
    stateVersion: 1,
  });
  const client: BoardShareClient = { revokeBoardShareAccess: revoke };
  const input = {
    accountUserId: 'u',
    boardId: 'b',
    memberUserId: 'm',
    memberKind: 'invite',
    expectedSourceInviteId: ID,
  } as const;
  // The caller passes state version 7, yet null must be sent, since an invitation is identified by
  // its source invitation id here.
  await sendBoardShareRevoke({ ...input, expectedStateVersion: 7 }, client);
  expect(revoke).toHaveBeenCalledWith(expect.objectContaining({ expectedStateVersion: null }));
  // The fake server still answers for member 'm', so a request for 'other' gets a receipt that
  // doesn't match it and must not count as a success.
  await expect(sendBoardShareRevoke({ ...input, memberUserId: 'other' }, client)).rejects.toThrow('unconfirmed');
  await expect(sendBoardShareRevoke({ ...input, memberKind: 'member' as never }, client)).rejects.toThrow(
    'board_share_member_kind_invalid',
  );
});

it('reads the membership only for the current sign-in session', async () => {
  const snapshot = answering({ success: true, boardId: 'b' });
  const read = (sessionIncarnation: number) =>
    fetchBoardSelfLeaveSnapshot(
      { accountUserId: 'u', boardId: 'b', sessionIncarnation },
      { readBoardSelfLeaveSnapshot: snapshot },
    );
  await expect(read(0)).rejects.toThrow('board_share_session_fence_required');
  // Session 1 passes the check that stopped session 0. The answer then fails, because success and
  // the board id alone are not a complete snapshot.
  await expect(read(1)).rejects.toThrow('board_share_self_leave_snapshot_invalid');
});

it.each([
  ['board_share_self_leave_snapshot_missing', 'left'],
  ['board_share_remote_request_failed', 'board_share_remote_request_failed'],
])('leaving a project that answers %s: %s', async (error, outcome) => {
  const { projects, rows, localBodies, invoke, sync } = createTestWindow();
  // Every call over this bridge fails with the error of the table row. A missing membership must
  // count as having left, while any other failure, like the one in the second row, must reach the
  // caller.
  vi.stubGlobal('tarvexbrdBridge', { flags: {}, on: () => () => {}, invoke: async () => ({ success: false, error }) });
  const parts: ActionParts = {
    projects,
    rows,
    localBodies,
    openBoards: { get: () => null } as never,
    invoke: invoke as unknown as InvokeMain,
    sync: sync.syncSupabaseProjects,
    changing: (change) => change(),
  };
  const leaving = createBoardSharing(parts).leave('b');
  // Both handlers return a string, so success and the code of a failure can be compared with the
  // same column.
  expect(
    await leaving.then(
      () => 'left',
      (failure) => failure.code,
    ),
  ).toBe(outcome);
  // The stubbed global would otherwise remain in place for the tests that follow.
  vi.unstubAllGlobals();
});

describe('a project that is shared and made private', () => {
  // listedMode is what the list of projects claims about the board. The simulated server keeps its
  // own state, so the two can disagree.
  async function setUp(listedMode: 'private' | 'preparing') {
    const board = {
      id: 'b',
      name: 'B',
      revision: 4,
      bodyLoaded: false,
      collaborationSharingMetadataStatus: 'confirmed' as const,
      collaborationSharingMode: listedMode,
      collaborationSharingStateVersion: 1,
    };
    const window = createTestWindow([{ id: 'p', name: 'P', boards: [board] }]);
    await window.sync.syncSupabaseProjects();
    const wishes: string[] = [];
    // The server reports the mode that was requested last, or 'private' as long as none was
    // requested.
    const answerNow = () => ({ success: true, sharingMode: wishes.at(-1) ?? 'private', sharingStateVersion: 2 });
    window.answers['board-share:get-access'] = () => ({ ...answerNow(), status: 'ready' });
    window.answers['board-share:set-mode'] = ({ mode }: { mode: string }) => {
      wishes.push(mode);
      return { ...answerNow(), status: 'updated', preparationRequired: false };
    };
    const sharing = createBoardSharing({
      projects: window.projects,
      rows: window.rows,
      localBodies: window.localBodies,
      openBoards: { get: () => null, all: () => [{ boardId: 'b' }], followSharing: async () => {} } as never,
      invoke: window.invoke as unknown as InvokeMain,
      sync: window.sync.syncSupabaseProjects,
      changing: (change) => change(),
    });
    return { sharing, wishes, answers: window.answers };
  }

  it('ends in the state of the last request', async () => {
    const { sharing, wishes } = await setUp('private');
    await Promise.all([sharing.share('b'), sharing.share('b'), sharing.unshare('b')]);
    // Three calls lead to two requests: the repeated share adds none, and the unshare comes last
    // and so decides the final state.
    expect(wishes).toEqual(['shared', 'private']);
  });

  it('does not share again because of an outdated list', async () => {
    // The list says 'preparing', but no mode was requested yet, so the server answers 'private'.
    // Resuming has to believe the server.
    const { sharing, wishes } = await setUp('preparing');
    const ended = new Promise<void>((resolve) => {
      // Resolves when the work on the board is no longer running, which includes the removal of
      // its entry. It subscribes before resuming so that no change is missed.
      sharing.works.subscribe(({ b }) => b?.status !== 'working' && resolve());
    });
    sharing.resume();
    await ended;
    // An empty state shows that the work was dropped, and not kept as a failure.
    expect(sharing.works.getState()).toEqual({});
    expect(wishes).toEqual([]);
  });

  it('becomes private again if it is too large to share, because its edits could not be saved otherwise', async () => {
    const { sharing, wishes, answers } = await setUp('private');
    const error = 'board_collaboration_state_size_invalid';
    const refuse = async () => ({ success: false, error });
    // Calls over the bridge are refused with the size error, while the channels of the test window
    // go on answering. This lets the mode change to 'shared' succeed before the preparation fails.
    vi.stubGlobal('tarvexbrdBridge', { flags: {}, on: () => () => {}, invoke: refuse });
    const access = { success: true, boardId: 'b', status: 'ready', sharingMode: 'private', sharingStateVersion: 1 };
    answers['board-share:get-access'] = () => access;
    answers['board-share:set-mode'] = ({ mode }: { mode: string }) => {
      wishes.push(mode);
      // Switching to 'shared' asks for a preparation, and switching back to 'private' does not.
      return { ...access, status: 'updated', sharingMode: mode, preparationRequired: mode === 'shared' };
    };
    answers['board-share:get-preparation-status'] = () => ({ success: true, phase: 'unavailable' });
    const body = Object.fromEntries(BOARD_BODY_FIELDS.map((field) => [field, []]));
    // The listed board has bodyLoaded false, so its content has to come from here. All body fields
    // are present, otherwise the board would be refused as incomplete before its size mattered.
    answers['project:get-board-detail'] = () => ({ id: 'b', projectId: 'p', revision: 4, ...body });
    expect(await sharing.share('b')).toBe(false);
    // The failed wish and its code stay visible, although the mode itself was set back to
    // 'private'.
    expect(sharing.works.getState().b).toEqual({ wish: 'shared', status: 'failed', code: error });
    expect(wishes).toEqual(['shared', 'private']);
  });
});

it('shows shared projects only to the account that asked', async () => {
  const commitSharedProjects = vi.fn(() => true);
  let isCurrent = true;
  const client = {
    captureAccountScope: () => ({ userId: 'u', generation: 1 }),
    isAccountScopeCurrent: () => isCurrent,
    readSharedProjects: answering([]),
    commitSharedProjects,
  };
  // The first call stops at the comparison of the accounts, before anything is read. The second
  // commits. The third reads, but its scope is outdated by then, so the commit is called once in
  // total.
  expect(await refreshSharedProjects('other', client)).toBe(false);
  expect(await refreshSharedProjects('u', client)).toBe(true);
  isCurrent = false;
  expect(await refreshSharedProjects('u', client)).toBe(false);
  expect(commitSharedProjects).toHaveBeenCalledOnce();
});

it.each([
  ['sends the whole address', true, ['Mina_Kim']],
  ['sends the part before the underscore if the server rejects it', false, ['Mina_Kim', 'Mina']],
])('finds people for a folder by an address with an underscore: %s', async (_name, isAccepted, queries) => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  // The fake server returns both people for any accepted query. The search must therefore narrow
  // them down itself to the typed address, ignoring case, even after it asked for the shorter
  // 'Mina'.
  const candidates = ['mina_kim@studio.kr', 'mina@studio.kr'].map((emailLabel) => ({
    displayName: '미나',
    emailLabel,
  }));
  const asked: string[] = [];
  const invoke = async (_channel: string, { query }: { query: string }) => {
    asked.push(query);
    return isAccepted || !query.includes('_')
      ? { success: true, candidates }
      : { success: false, error: 'project_member_search_query_invalid' };
  };
  const found = await folderPeople('p', invoke as unknown as InvokeMain).search('Mina_Kim');
  expect(found.map(({ email }) => email)).toEqual(['mina_kim@studio.kr']);
  expect(asked).toEqual(queries);
});

it.each([
  ['repeats an invitation whose answer was lost', ['pending'], 1],
  ['sends a new invitation if that one was canceled meanwhile', ['revoked', 'pending'], 2],
])('%s', async (_name, statuses, ids) => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const requestIds: string[] = [];
  const invoke = async (_channel: string, { requestId }: { requestId: string }) => {
    // push returns the new length, so the first request is recorded and then fails, like one whose
    // answer was lost on the way back.
    if (requestIds.push(requestId) === 1) throw new Error('fetch failed');
    return { success: true, status: statuses.shift() };
  };
  const { invite } = folderPeople('p', invoke as unknown as InvokeMain);
  const jun = {
    userId: 'jun',
    name: 'Jun',
    email: 'jun@example.com',
    picture: null,
    availability: 'available',
  } as const;
  await expect(invite(jun)).rejects.toThrow('fetch failed');
  await invite(jun);
  // Counts distinct request ids. In the first case the retry reuses the id of the lost request, so
  // the server can recognize the repetition. In the second the retry with the old id is answered
  // 'revoked', and a third request with a fresh id follows, which makes two.
  expect(new Set(requestIds).size).toBe(ids);
});
