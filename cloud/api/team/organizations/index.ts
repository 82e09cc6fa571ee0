/** Routes for teams: members, folders and projects, and external editors of single projects. */
import { z } from 'zod';
import { MAX_BOARD_NAME_LENGTH } from '../../../../src/shared/limits.ts';
import { memberOf } from '../../../../src/shared/records/memberOf.ts';
import { uuid, wholeNumber } from '../../../../src/shared/records/shapes.ts';
import {
  assignableTeamRole,
  emailAddress,
  listedName,
  organizationId,
  peopleQuery,
  teamBoardId,
  teamFolderId,
  teamProjectId,
} from '../../../../src/shared/teams/teamValues.ts';
import type { Cloud, CloudUser, RouteFamily, RouteHandler } from '../../../contract.ts';
import { Refusal, requireBody } from '../../refusal.ts';
import { refusal } from './commands.ts';
import { copyBoard, copyProject } from './copies.ts';
import { inviteEditor, listBoardAccess, listInbox, respond, revokeEditor } from './externalEditors.ts';
import { createBoard, createFolder, deleteFolder, moveBoard, renameBoard, renameFolder } from './folders.ts';
import {
  acceptInvite,
  acceptOwnerTransfer,
  cancelOwnerTransfer,
  changeRole,
  createOrganization,
  invite,
  readMembership,
  renameOrganization,
  requestOwnerTransfer,
  revoke,
  searchPeople,
} from './members.ts';

const ORGANIZATIONS = '/api/team/organizations';
const MEMBERSHIP = `${ORGANIZATIONS}/membership`;
const EXTERNAL_EDITORS = '/api/team/external-editors';
/**
 * Code for requests with the wrong shape, as opposed to refusals of valid commands.
 */
const INPUT_INVALID = 'team_request_invalid';

/** Rejects invalid names with a refusal that the program can show, instead of a failed request. */
const name = z.string().transform((text) => {
  // Uses safeParse so that a failure gives undefined here instead of zod's own error, which would
  // count as a request with the wrong shape.
  const { data } = listedName.safeParse(text);
  if (data === undefined) throw refusal('team_name_invalid');
  return data;
});
/**
 * Accepts both prefixes, because createBoard gives the first canvas an id that starts with cv1_.
 * Such an id has 46 characters after the prefix: 10 for teamboard_ and 36 for the UUID.
 */
const canvasId = z.string().regex(/^cv1?_[A-Za-z0-9_-]{1,160}$/);
/**
 * Programs may choose only ids with cv_, so a copy can't take an id of the form that createBoard
 * uses. The whole id has 11 to 80 characters.
 */
const newCanvasId = z.string().regex(/^cv_[A-Za-z0-9_-]{8,77}$/);
/**
 * Trimmed before the length is checked, so a name of only spaces is rejected. Unlike the names
 * above, a bad canvas name makes the whole request invalid.
 */
const canvasName = z.string().trim().min(1).max(MAX_BOARD_NAME_LENGTH);

/**
 * These groups of fields build on each other and are spread into the shapes below. A change to one
 * affects every route that uses it.
 */
const inTeam = { organizationId };
const inProject = { ...inTeam, requestId: uuid, projectId: teamProjectId };
const inFolder = { ...inProject, folderId: teamFolderId };
const ofBoard = { ...inProject, boardId: teamBoardId, expectedRevision: wholeNumber() };
const ofAccess = { accessId: uuid, requestId: uuid };
/**
 * Strict shapes reject unknown fields instead of dropping them.
 */
const command = z.strictObject;
/**
 * The invite route extends this with either an email or a targetUserId. As the shape is strict, a
 * request with both fits neither variant.
 */
const invitation = command({ ...inTeam, role: assignableTeamRole });

/**
 * Each key is the method and the address. Folder routes put their result under receipt, while the
 * others place its fields directly beside success.
 */
export const family: RouteFamily = {
  name: 'team organizations',
  routes: {
    [`POST ${ORGANIZATIONS}`]: route(command({ requestId: uuid, name }), createOrganization),

    [`POST ${ORGANIZATIONS}/folders`]: byAction({
      create: receipt(command({ ...inProject, name }), createFolder),
      'create-board': receipt(command({ ...inFolder, name }), createBoard),
      'copy-project': receipt(command({ requestId: uuid, sourceBoardId: teamBoardId, name }), copyProject),
      'copy-board': receipt(
        command({
          sourceBoardId: teamBoardId,
          canvasId,
          targetBoardId: teamBoardId,
          newCanvasId,
          name: canvasName,
          copySuffix: z.string().max(40).optional(),
        }),
        copyBoard,
      ),
    }),
    [`PATCH ${ORGANIZATIONS}/folders`]: byAction({
      rename: receipt(command({ ...inFolder, name }), renameFolder),
      'rename-board': receipt(command({ ...ofBoard, folderId: teamFolderId, name }), renameBoard),
      'move-board': receipt(
        command({ ...ofBoard, sourceFolderId: teamFolderId, targetFolderId: teamFolderId }),
        moveBoard,
      ),
    }),
    [`DELETE ${ORGANIZATIONS}/folders`]: receipt(command(inFolder), deleteFolder),

    // Reads its input from the query, so it can't use route, which checks the body. The plain
    // object shape ignores unknown parameters, unlike the strict shapes of the commands.
    [`GET ${MEMBERSHIP}`]: async ({ user, query }, cloud) => {
      const page = { usageOrganizationId: organizationId.optional(), usageBeforeId: uuid.optional() };
      const question = requireBody(z.object(page), Object.fromEntries(query), INPUT_INVALID);
      return { body: { success: true, ...(await readMembership(cloud, user, question)) } };
    },
    [`POST ${MEMBERSHIP}/search`]: route(command({ ...inTeam, query: peopleQuery }), async (cloud, user, question) => ({
      candidates: await searchPeople(cloud, user, question),
    })),
    [`POST ${MEMBERSHIP}/invite`]: route(
      z.union([invitation.extend({ email: emailAddress }), invitation.extend({ targetUserId: uuid })]),
      invite,
    ),
    [`POST ${MEMBERSHIP}/accept`]: route(command(inTeam), acceptInvite),
    [`POST ${MEMBERSHIP}/name`]: route(command({ ...inTeam, name }), renameOrganization),
    [`POST ${MEMBERSHIP}/role`]: route(
      command({ ...inTeam, targetUserId: uuid, role: assignableTeamRole }),
      changeRole,
    ),
    [`POST ${MEMBERSHIP}/revoke`]: route(command({ ...inTeam, targetUserId: uuid }), revoke),
    [`POST ${MEMBERSHIP}/owner-transfer/request`]: route(
      command({ ...inTeam, requestId: uuid, targetUserId: uuid }),
      requestOwnerTransfer,
    ),
    [`POST ${MEMBERSHIP}/owner-transfer/cancel`]: route(command({ ...inTeam, requestId: uuid }), cancelOwnerTransfer),
    [`POST ${MEMBERSHIP}/owner-transfer/accept`]: route(command({ ...inTeam, requestId: uuid }), acceptOwnerTransfer),

    // Takes no input, because the signed-in account alone decides which invitations are listed.
    [`GET ${EXTERNAL_EDITORS}/inbox`]: async ({ user }, cloud) => ({
      body: { success: true, invitations: await listInbox(cloud, user) },
    }),
    // Needs its own handler for the same reason as the membership query: the board's id comes from
    // the address and not from a body.
    [`GET ${EXTERNAL_EDITORS}/board-access`]: async ({ user, query }, cloud) => {
      const { boardId } = requireBody(z.object({ boardId: teamBoardId }), Object.fromEntries(query), INPUT_INVALID);
      return { body: { success: true, ...(await listBoardAccess(cloud, user, boardId)) } };
    },
    [`POST ${EXTERNAL_EDITORS}/invite`]: route(
      command({ boardId: teamBoardId, email: emailAddress, requestId: uuid }),
      inviteEditor,
    ),
    [`POST ${EXTERNAL_EDITORS}/respond`]: route(command({ ...ofAccess, accept: z.boolean() }), respond),
    [`POST ${EXTERNAL_EDITORS}/revoke`]: route(command(ofAccess), revokeEditor),
  },
};

/**
 * The commands in the neighboring files share this signature, which lets the table pass them by
 * name.
 */
type Operation<Command> = (cloud: Cloud, user: CloudUser, command: Command) => Promise<object>;

/**
 * Checks the body before the command runs, so commands get only input that fits the shape,
 * including values that it has changed, such as trimmed names.
 */
function route<Command>(shape: z.ZodType<Command>, run: Operation<Command>): RouteHandler {
  return async ({ user, body }, cloud) => {
    const input = requireBody(shape, body, INPUT_INVALID);
    // The result is spread after success, so a result with a field of that name would replace it.
    return { body: { success: true, ...(await run(cloud, user, input)) } };
  };
}

/**
 * Like route, but with the result nested, for example { success: true, receipt: { folderId, name }
 * }.
 */
function receipt<Command>(shape: z.ZodType<Command>, run: Operation<Command>): RouteHandler {
  return route(shape, async (...call) => ({ receipt: await run(...call) }));
}

/**
 * Routes by the `action` in the body, because several commands share an address. Without an action, a folder is
 * created.
 */
function byAction(handlers: Readonly<Record<string, RouteHandler>>): RouteHandler {
  return async (request, cloud) => {
    // Takes the action out of the body, because the strict shapes of the handlers would reject it
    // as an unknown field. The loose shape keeps all other fields for the handler to check, and an
    // action that isn't among the handlers fails here.
    const { action = 'create', ...body } = requireBody(
      z.looseObject({ action: z.enum(Object.keys(handlers)).optional() }),
      request.body,
      INPUT_INVALID,
    );
    const handle = memberOf(handlers, action);
    // Reached when the action is missing and the table has no create, as for PATCH, which has only
    // rename, rename-board and move-board.
    if (!handle) throw new Refusal(400, INPUT_INVALID);
    // The handler gets the same request with the shortened body and checks it against its own
    // shape.
    return handle({ ...request, body }, cloud);
  };
}
