/** The channels of teams, and copies within a team. Each client is loaded when a window first needs it. */
import { recordOf } from '../../../../shared/records/looseValues.ts';
import type { PageChannelOperation, ProjectExtensions } from '../projectExtensions.ts';

/**
 * Every call runs `import()` again, but the module loader keeps the module after the first time.
 * All channels therefore share one client for the life of the process, and a module that no window
 * needs is not loaded through here.
 */
const folders = async () => (await import('./teamOrganizationFolderClient.ts')).teamOrganizationFolderClient;
const members = async () => (await import('./teamOrganizationMembershipClient.ts')).teamOrganizationMembershipClient;
const externalEditors = async () => (await import('./teamExternalEditorClient.ts')).teamExternalEditorClient;

/**
 * There are two kinds of channel here. The account channel is handed a database client and passes
 * it on with the input, leaving the actor unused. The page channels receive only their input,
 * which must carry the expected account scope, because the team clients compare it with the
 * current session themselves. A new page channel should be wrapped in `answer` like the others.
 */
export const teamExtensions: Partial<ProjectExtensions> = {
  accountChannels: {
    'team-organization:star-board': async (client, _actor, input) =>
      (await import('./teamBoardStars.ts')).starTeamBoard(client, input),
  },
  pageChannels: {
    'team-organization:create-organization': answer(async (input) => (await members()).create(input)),
    'team-organization:create-folder': answer(async (input) => (await folders()).create(input)),
    'team-organization:create-board': answer(async (input) => (await folders()).createBoard(input)),
    'team-organization:rename-folder': answer(async (input) => (await folders()).rename(input)),
    'team-organization:move-board': answer(async (input) => (await folders()).moveBoard(input)),
    'team-organization:rename-board': answer(async (input) => (await folders()).renameBoard(input)),
    'team-organization:delete-folder': answer(async (input) => (await folders()).deleteFolder(input)),
    'team-organization:read-membership': answer(async (input) => (await members()).read(input)),
    'team-organization:search-members': answer(async (input) => (await members()).search(input)),
    'team-organization:invite-member': answer(async (input) => (await members()).invite(input)),
    'team-organization:accept-invite': answer(async (input) => (await members()).accept(input)),
    'team-organization:update-name': answer(async (input) => (await members()).updateName(input)),
    'team-organization:change-role': answer(async (input) => (await members()).changeRole(input)),
    'team-organization:revoke-member': answer(async (input) => (await members()).revoke(input)),
    'team-organization:request-owner-transfer': answer(async (input) => (await members()).requestOwnerTransfer(input)),
    'team-organization:cancel-owner-transfer': answer(async (input) => (await members()).cancelOwnerTransfer(input)),
    'team-organization:accept-owner-transfer': answer(async (input) => (await members()).acceptOwnerTransfer(input)),

    'board-share:team-external-list-inbox': answer(async (input) => (await externalEditors()).listInbox(input)),
    'board-share:team-external-list-access': answer(async (input) => (await externalEditors()).listBoardAccess(input)),
    'board-share:team-external-invite': answer(async (input) => (await externalEditors()).invite(input)),
    'board-share:team-external-respond': answer(async (input) => (await externalEditors()).respond(input)),
    'board-share:team-external-revoke': answer(async (input) => (await externalEditors()).revoke(input)),
  },
  teamFolders: {
    // Copies return the client's answer as it is, without the conversion to a record that the page
    // channels get from `answer`.
    copyProject: async (request) => (await folders()).copyProject(request),
    copyBoard: async (request) => (await folders()).copyBoard(request),
  },
};

/**
 * Wraps an operation so that its result passes through `recordOf` before it reaches the page. The
 * operation is awaited first, so a rejection skips the conversion and reaches the caller with its
 * own error code. This must remain a function declaration: `teamExtensions` calls it while the
 * module is being evaluated, above this line, and a `const` would not be initialised yet.
 */
function answer(operation: (...call: Parameters<PageChannelOperation>) => Promise<unknown>): PageChannelOperation {
  return async (...call) => recordOf(await operation(...call));
}
