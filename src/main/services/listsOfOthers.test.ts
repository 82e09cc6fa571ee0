/*
 * Checks that one malformed row written by somebody else does not cost the user the rest of a
 * list. LISTS pairs a reader with a valid row and with the fields that spoil it, and the single
 * test at the end runs over this table. It hands the reader the valid row followed by a spoiled
 * copy and expects one entry back. The readers are the real ones; only what they receive is made
 * up, through a test client, a direct call of the parser or, for tours, the mocked server request.
 */
import { expect, test, vi } from 'vitest';
import { libraryList } from '../../shared/fileLibrary/libraryFiles.ts';
import { normalizePublicList } from './gallery/galleryAnswers.ts';
import { createTeamHistoryRepository } from './history/team/teamHistoryRepository.ts';
import { readBoardUpcomingPlanning } from './project/home/homeDashboardReadRepository.ts';
import { getBoardReviewSnapshot } from './project/reviews/boardReviewRepository.ts';
import { listBoardShareInbox } from './project/sharing/boardInvitations.ts';
import { listOwnedCollaborationMembers } from './project/sharing/boardPeople.ts';
import { listBoardCollaborationProfiles } from './project/sharing/boardProfiles.ts';
import { readSharedProject } from './project/sharing/boardShareReadRepository.ts';
import { listInbox, listMembers } from './project/sharing/folderPeople.ts';
import { listInternalTeamBoardCatalog } from './project/team/teamWorkspaceReads.ts';
import { clientAnswering, type TestAnswer } from './project/testClient.ts';
import { createVrTeamSourceClient } from './vr/sources/vrTeamSourceClient.ts';

/**
 * Vitest moves vi.mock calls above the imports, so an object that their factories use has to be
 * created in vi.hoisted. The tours reader fills in the answer just before it makes its call.
 */
const server = vi.hoisted(() => ({ answer: {} as unknown }));
vi.mock('./ai/server/paidAiServerClient.ts', () => ({ requestJson: async () => server.answer }));
vi.mock('./vr/account/vrAccountScope.ts', () => ({ assertCurrentVrAccountFence: () => ({ fence: {} }) }));

/**
 * Pads the digit to the twelve places of a UUID's last group, so id(1) ends in 000000000001. The
 * ids stay distinct and have the shape of real ones.
 */
const id = (digit: number) => `3f2c8a52-8d5e-4b1a-9c3d-${String(digit).padStart(12, '0')}`;
const [ME, OTHER, INVITE] = [id(1), id(2), id(3)];
const TIME = '2027-01-01T00:00:00.000Z';
/**
 * The invitations expire this far ahead so that the result does not depend on the day the test
 * runs.
 */
const LATER = '2999-01-01T00:00:00.000Z';
/**
 * The text ends in a control character (U+0007), which is what makes a title, label or board name
 * invalid in the lists that use it.
 */
const CONTROL = 'Room\u0007';
/**
 * Gives the same answer to whatever call a reader makes. Readers that need different answers for
 * different calls use clientAnswering directly and choose by name.
 */
const clientWith = (answer: TestAnswer) => clientAnswering(() => answer).client;
const noPictures = async () => new Map<string, string>();

const person = { user_id: OTHER, display_name: 'Jun', email_label: 'jun@example.com', email: 'jun@example.com' };
/**
 * Spread over a person, this gives the owner's row of a folder, which comes from no invitation and
 * so has no role, invitation or state version.
 */
const nobody = { role: null, invite_id: null, state_version: null };
const invitation = { invite_id: INVITE, owner_user_id: OTHER, owner_display_name: 'Jun', role: 'reviewer' };
/**
 * The item id in the address is OTHER, the same as the id of the gallery entry, so the two agree.
 * For example, media('result', 'thumb') ends in /media/result?size=thumb.
 */
const media = (role: string, size: string) => `/api/gallery/items/${OTHER}/media/${role}?size=${size}`;
const historyEntry = {
  ...{ historyId: 'hist_1', organizationId: 'org_1', projectId: 'teamproj_1', boardFolderId: 'teamfolder_1' },
  ...{ boardId: 'teamboard_1', actorUserId: null, historyFeature: 'img_edit', historySurface: 'image' },
  ...{ displayLabel: 'Image', type: 'IMG_EDIT', status: 'success', createdAt: TIME },
};
const teamBoard = {
  ...{ organization_id: 'org_1', organization_name: 'Studio', project_id: 'teamproj_1', project_name: 'Team' },
  ...{ folder_id: 'teamfolder_1', folder_name: 'Lobby', folder_is_default: false, access_role: 'editor' },
  ...{ scope_type: 'team', access_mode: 'team-collaboration', read_only: true, board_created_at: TIME },
  ...{ board_updated_at: TIME, board_id: 'teamboard_1', board_name: 'Plan', board_node_count: 0, board_revision: 0 },
  ...{ collaboration_document_id: null, collaboration_state_revision: null },
};
const comment = { id: id(4), isDeleted: false, body: 'Oak?', createdAt: TIME, updatedAt: TIME };
/**
 * The thread itself is valid, so a comment that disappears can only have been left out because of
 * its own fields.
 */
const thread = {
  ...{ id: id(5), boardId: 'board_1', anchorKind: 'board', anchorX: 0, anchorY: 0, status: 'open', stateVersion: 1 },
  ...{ createdAt: TIME, updatedAt: TIME },
};

/** How each list is read from its rows, a valid row, and what a program of somebody else may have written. */
const LISTS: Record<string, [(rows: object[]) => Promise<readonly unknown[] | undefined>, object, object]> = {
  'the gallery': [
    async (items) => normalizePublicList({ items, nextCursor: null }).items,
    {
      ...{
        id: OTHER,
        toolName: 'Image',
        title: 'Room',
        author: { display: 'anonymous', name: null },
        hasSource: false,
      },
      media: { thumb: media('result', 'thumb'), source: null, result: media('result', 'view') },
    },
    { title: CONTROL },
  ],
  'the history of a team': [
    async (items) => {
      const client = clientWith({ schemaVersion: 1, organizationId: 'org_1', items, nextCursor: null });
      const page = { organizationId: 'org_1', limit: 20, cursor: null };
      return (await createTeamHistoryRepository(client).listOrganizationHistory(page)).items;
    },
    historyEntry,
    { displayLabel: CONTROL },
  ],
  'the results of a team': [
    async (items) => {
      const client = clientWith({ schemaVersion: 1, organizationId: 'org_1', items });
      // Both ids are requested because the invalid row is hist_2. Otherwise it could be missing
      // just because nobody asked for it, and the test would prove nothing about its label of 161
      // characters.
      const request = { organizationId: 'org_1', historyIds: ['hist_1', 'hist_2'] };
      return (await createTeamHistoryRepository(client).readOrganizationHistoryDetails(request)).items;
    },
    { ...historyEntry, recipe: null, result: null },
    { historyId: 'hist_2', displayLabel: 'x'.repeat(161) },
  ],
  'invitations to projects': [
    async (rows) => (await listBoardShareInbox(clientWith(rows), ME, noPictures)).inbox,
    {
      ...invitation,
      board_id: 'board_1',
      board_name: 'Loft',
      owner_email: person.email,
      expires_at: LATER,
      created_at: TIME,
    },
    { board_name: ' ' },
  ],
  'invitations to folders': [
    async (rows) => (await listInbox(clientWith(rows), ME)).inbox,
    {
      ...{ ...invitation, role: 'editor', project_id: 'proj_1', project_name: 'Loft', expires_at: LATER },
      ...{ owner_email_label: person.email, created_at: TIME },
    },
    { project_name: ' ' },
  ],
  'the members of a project': [
    async (rows) => (await listOwnedCollaborationMembers(clientWith(rows), ME, 'board_1')).members,
    {
      ...person,
      member_kind: 'membership',
      source_invite_id: INVITE,
      role: 'reviewer',
      status: 'active',
      state_version: 1,
      updated_at: TIME,
    },
    { email_label: 'Jun' },
  ],
  'the people on a project': [
    async (rows) => {
      // The user's own row goes first and slice(1) takes it off again. With the own, valid and
      // invalid rows given, two should remain before the slice and one after it.
      const own = { ...person, relation: 'owner', user_id: ME };
      const input = { boardId: 'board_1' };
      const answer = await listBoardCollaborationProfiles(clientWith([own, ...rows]), ME, input, noPictures);
      return answer.profiles.slice(1);
    },
    { ...person, relation: 'active_board_member' },
    { display_name: 'Jun ' },
  ],
  'the members of a folder': [
    async (rows) => {
      const own = { ...person, ...nobody, member_kind: 'owner', status: 'active', user_id: ME, activity_at: TIME };
      // Only the call for members gets rows. Other calls get an empty list, so their entries can't
      // add to the count.
      const client = clientAnswering(({ name }) =>
        name === 'list_project_collaboration_members' ? [own, ...rows] : [],
      );
      return (await listMembers(client.client, ME, { projectId: 'proj_1' }, noPictures)).members.slice(1);
    },
    {
      ...person,
      member_kind: 'member',
      status: 'active',
      role: 'editor',
      invite_id: INVITE,
      state_version: 1,
      activity_at: TIME,
    },
    { display_name: 'x'.repeat(121) },
  ],
  'shared projects': [
    async (rows) => {
      const board = { id: 'board_1', user_id: OTHER, revision: 0 };
      // The query of boards gets the board that the membership row points to, and other calls get
      // the membership rows under test. The spoiled row has no board id to match.
      const { client } = clientAnswering(({ name }) => (name === 'boards' ? [board] : rows));
      return (await readSharedProject(client, ME))?.boards;
    },
    {
      ...{ board_id: 'board_1', owner_user_id: OTHER, member_user_id: ME, status: 'active', access_origin: 'board' },
      ...{ source_invite_id: INVITE, role: 'reviewer', state_version: 1 },
    },
    { board_id: '' },
  ],
  'the projects of a team': [
    async (rows) => {
      const { client } = clientAnswering(({ name }) => (name === 'list_internal_team_board_metadata' ? rows : []));
      // If there is no first project, this gives undefined, which fails the length check instead
      // of passing for an empty list.
      return (await listInternalTeamBoardCatalog(client, { externalEnabled: false }))[0]?.boards;
    },
    teamBoard,
    { board_id: 'teamboard_2', board_name: CONTROL },
  ],
  comments: [
    async (comments) => {
      const snapshot = { status: 'ok', board_id: 'board_1', access_role: 'owner', can_write: true, can_moderate: true };
      const client = clientWith([{ ...snapshot, threads: [{ ...thread, comments }] }]);
      return (await getBoardReviewSnapshot(client, ME, { boardId: 'board_1' })).threads[0]?.comments;
    },
    comment,
    { id: id(6), body: ' Oak?' },
  ],
  'planned events': [
    async (calendar_events) => {
      // The parameter is named like the field of the row so that it can be passed on in short
      // form.
      const row = { board_id: 'board_1', calendar_events, gantt_tasks: [], truncated: false, read_only: false };
      // The valid event on 2 January lies within these days, so the range is no reason for it to
      // be left out.
      const days = { boardIds: ['board_1'], from: '2027-01-01', to: '2027-01-05' };
      return (await readBoardUpcomingPlanning(clientWith([row]), ME, days)).boards[0]?.calendarEvents;
    },
    { id: 'e', title: 'Visit', start: '2027-01-02', end: null },
    { start: 'soon' },
  ],
  tours: [
    async (projects) => {
      // This reader takes no client, so its rows travel through the shared object to the mocked
      // requestJson. They must be set before list is called.
      server.answer = { success: true, receipt: { projects } };
      return (await createVrTeamSourceClient().list({})).projects;
    },
    { projectId: 'tour_1' },
    { projectId: null },
  ],
  files: [
    async (items) => libraryList.parse({ items, categories: [], writable: true, next: null }).items,
    {
      ...{ id: 'f', boardId: 'board_1', boardName: 'Loft', name: 'a.pdf', categoryId: null, sizeBytes: 1 },
      ...{ hasPreview: false, revision: 0, createdAt: TIME, updatedAt: TIME },
    },
    { name: null },
  ],
};

test.each(Object.entries(LISTS))('%s keep their other entries if one is invalid', async (_name, [read, entry, bad]) => {
  // The spoiled fields are spread last, so the second row differs from the valid one only in them.
  // A result of 2 would mean that the invalid row got through, and an error or undefined that it
  // took the whole list with it.
  expect(await read([entry, { ...entry, ...bad }])).toHaveLength(1);
});
