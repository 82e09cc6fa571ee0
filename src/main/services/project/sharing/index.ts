/** The channels for sharing boards and folders. Each module is loaded when a window first needs it. */
import type { AccountChannelOperation, ProjectExtensions } from '../projectExtensions.ts';
import type { InviteNotices } from './inviteNotices.ts';

/**
 * Connects the channel names for sharing to the functions that carry them out. One table holds
 * operations that receive a database client and the acting account from their caller. The other
 * holds operations that get just the page's input and, for invite notices, the window that sent
 * it. A handler awaits the import of its module, passes the arguments on and returns the result,
 * so checks and errors stay with the called module. The one state kept here is the invite notices
 * object, which has to be the same for subscribing and unsubscribing.
 */
const invitations = () => import('./boardInvitations.ts');
const memberships = () => import('./boardMemberships.ts');
const access = () => import('./boardAccess.ts');
const profiles = () => import('./boardProfiles.ts');
const preparation = () => import('./sharePreparation.ts');
const solo = () => import('./soloBoards.ts');
/**
 * The `project-share` channels are split over two modules: searches, inboxes and lists go to this
 * one, while creating and answering invites, leaving, revoking and role changes go to the next.
 */
const folderPeople = () => import('./folderPeople.ts');
const folderMemberships = () => import('./folderMemberships.ts');
/**
 * Hands over the function itself, not any pictures. The called module decides which cards to
 * resolve, and the lists that receive this function share one picture cache, because it belongs to
 * the resolver created once in `profileCards.ts`.
 */
const pictures = async () => (await import('./profileCards.ts')).resolveProfileCards;

/**
 * Kept for the life of the process, because the object remembers the subscription of each window.
 * With a second object, an unsubscribe could reach one that knows nothing of the subscription and
 * would answer `not_subscribed` while notices kept coming.
 */
let notices: InviteNotices | null = null;

async function inviteNotices(): Promise<InviteNotices> {
  const { createInviteNotices } = await import('./inviteNotices.ts');
  // The assignment comes after the await and fills only an empty variable. If two windows
  // subscribe at the same moment, both wait for the import; the first to continue creates the
  // object and the second finds it. Testing the variable before the await and assigning after it
  // would let both create one.
  notices ??= createInviteNotices();
  return notices;
}

/**
 * The module creates its client once when it is evaluated, and later imports return that same
 * evaluated module, so repeated calls neither load the file again nor create another client.
 */
const inviteLinks = async () => (await import('./linkInviteClient.ts')).linkInviteClient;
const guestLinks = async () => (await import('./publicBoardLinkClient.ts')).publicBoardLinkClient;

/**
 * Using `satisfies` checks every handler against the operation type but keeps the exact channel
 * names in the type of the table, which a plain annotation with `Record<string, …>` would widen to
 * any string. A handler that names its second parameter `_actor` does not pass the account on; its
 * module receives just the client and the input.
 */
const accountChannels = {
  'board-share:list-inbox': async (client, actor) =>
    (await invitations()).listBoardShareInbox(client, actor, await pictures()),
  'board-share:search-users': async (client, _actor, input) =>
    (await invitations()).searchBoardInviteCandidates(client, input, await pictures()),
  'board-share:create-invite': async (client, actor, input) =>
    (await invitations()).createBoardInvite(client, actor, input),
  'board-share:respond-invite': async (client, actor, input) =>
    (await invitations()).respondBoardInvite(client, actor, input),

  'board-share:get-access': async (client, actor, input) =>
    (await access()).listOwnedBoardAccess(client, actor, input, await pictures()),
  'board-share:set-mode': async (client, _actor, input) => (await access()).setBoardSharingMode(client, input),

  'board-share:revoke-access': async (client, actor, input) =>
    (await memberships()).revokeBoardAccess(client, actor, input),
  'board-share:update-role': async (client, actor, input) =>
    (await memberships()).updateBoardMemberRole(client, actor, input),
  'board-share:read-self-leave-snapshot': async (client, actor, input) =>
    (await memberships()).readBoardSelfLeaveSnapshot(client, actor, input),
  'board-share:leave-access': async (client, actor, input) =>
    (await memberships()).leaveBoardAccessWithDurablePostRead(client, actor, input),

  'board-share:list-profiles': async (client, actor, input) =>
    (await profiles()).listBoardCollaborationProfiles(client, actor, input, await pictures()),
  'board-share:check-team-node-delete': async (client, _actor, input) =>
    (await profiles()).checkTeamNodeDelete(client, input),

  'project-share:search-users': async (client, _actor, input) =>
    (await folderPeople()).searchInviteCandidates(client, input),
  'project-share:list-inbox': async (client, actor) => (await folderPeople()).listInbox(client, actor),
  'project-share:list-members': async (client, actor, input) =>
    (await folderPeople()).listMembers(client, actor, input, await pictures()),
  'project-share:list-profiles': async (client, actor, input) =>
    (await folderPeople()).listProfileCards(client, actor, input, await pictures()),
  'project-share:create-invite': async (client, actor, input) =>
    (await folderMemberships()).createInvite(client, actor, input),
  'project-share:respond-invite': async (client, actor, input) =>
    (await folderMemberships()).respondInvite(client, actor, input),
  'project-share:leave-access': async (client, actor, input) =>
    (await folderMemberships()).leaveAccess(client, actor, input),
  'project-share:revoke-access': async (client, actor, input) =>
    (await folderMemberships()).revokeAccess(client, actor, input),
  'project-share:update-role': async (client, actor, input) =>
    (await folderMemberships()).updateMemberRole(client, actor, input),
} satisfies Record<string, AccountChannelOperation>;

/**
 * These handlers get neither a client nor an account, so a called module has to find the session
 * itself. The invite subscription, for example, compares `expectedUserId` from the input with the
 * signed-in user. The two invite handlers also need `sender`, because the events go back to that
 * window.
 */
const pageChannels: ProjectExtensions['pageChannels'] = {
  'board-share:start-preparation': async (input) => (await preparation()).startBoardSharePreparation(input),
  'board-share:get-preparation-status': async (input) => (await preparation()).getBoardSharePreparationStatus(input),
  'board-share:solo-eligibility': async (input) => (await solo()).getBoardSoloMigrationEligibility(input),
  'board-share:solo-migrate': async (input) => (await solo()).requestBoardSoloMigration(input),
  'board-share:solo-settle': async (input) => (await solo()).requestBoardSoloSettle(input),
  'board-share:presence-summary': async (input) => (await import('./boardPresence.ts')).readBoardPresenceSummary(input),
  'board-share:subscribe-invites': async (input, sender) => (await inviteNotices()).subscribe(input, sender),
  'board-share:unsubscribe-invites': async (input, sender) => (await inviteNotices()).unsubscribe(input, sender),

  'link-invite:create': async (input) => (await inviteLinks()).create(input),
  'link-invite:list': async (input) => (await inviteLinks()).list(input),
  'link-invite:revoke': async (input) => (await inviteLinks()).revoke(input),
  'link-invite:inspect': async (input) => (await inviteLinks()).inspect(input),
  'link-invite:accept': async (input) => (await inviteLinks()).accept(input),

  'public-board-link:state': async (input) => (await guestLinks()).state(input),
  'public-board-link:list': async (input) => (await guestLinks()).list(input),
  'public-board-link:enable': async (input) => (await guestLinks()).enable(input),
  'public-board-link:disable': async (input) => (await guestLinks()).disable(input),
  'public-board-link:create': async (input) => (await guestLinks()).create(input),
  'public-board-link:update': async (input) => (await guestLinks()).update(input),
  'public-board-link:revoke': async (input) => (await guestLinks()).revoke(input),
  'public-board-link:guest-presence': async (input) =>
    (await import('./guestLinkPresence.ts')).readGuestLinkPresence(input),
};

/**
 * Typed as partial, since sharing contributes some of the extensions and not necessarily the whole
 * set. The two tables are passed on as they are, without wrapping their handlers.
 */
export const sharingExtensions: Partial<ProjectExtensions> = {
  accountChannels,
  pageChannels,
  // Reaches the same function as the `board-share:solo-settle` channel, but as a direct call for
  // code that holds this object and has no channel to go through.
  requestBoardSoloSettle: async (request) => (await solo()).requestBoardSoloSettle(request),
};
