/** The channels for the pages of boards. Their modules are loaded with the first request. */

import type { ChannelEvent } from '../../../desktop/contract.ts';
import type { PagesCalls } from '../../../shared/channels/pages.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import { errorTextForPage } from '../../bridge/channelFailures.ts';
import { type AppChannels, handleChannels } from '../../bridge/channels.ts';

import type { TeamPageImage } from './teamPageImageUpload.ts';

/**
 * Follows what openServices returns, so a service added there reaches the operations without a
 * second declaration.
 */
type Services = Awaited<ReturnType<typeof openServices>>;
type PageChannel = keyof PagesCalls;

/** The services validate what a window sends. A missing argument is treated as an empty object. */
type Operations = {
  /**
   * Each channel in PagesCalls needs an entry here with the right argument and answer, otherwise
   * the table doesn't compile. The argument is non-null because answer puts an empty object in
   * place of a missing one.
   */
  [Name in PageChannel]: (
    services: Services,
    sent: NonNullable<PagesCalls[Name]['argument']>,
    windowId: string,
  ) => Promise<PagesCalls[Name]['answer']>;
};

/**
 * The keys of this table are also the list of channels that register hands over, so a new entry is
 * all that a new channel needs here. The placement services return bare values, which are wrapped
 * with success: true; the other operations pass on their service's answer as it is.
 */
const OPERATIONS: Operations = {
  'pages:upload-image': ({ uploadImage }, image, windowId) => uploadImage(image, windowId),
  'pages:list': ({ pages }, { boardId }) => pages.listPages(boardId),
  'pages:list-recent': ({ pages }, { boardIds }) => pages.listRecentPages(boardIds),
  'pages:create': ({ pages }, { boardId, title, initialContent, pageId }, windowId) =>
    pages.createPage(boardId, title, initialContent, windowId, pageId),
  'pages:rename': ({ pages }, { pageId, title }, windowId) => pages.renamePage(pageId, title, windowId),
  'pages:update-icon': ({ pages }, { pageId, icon }, windowId) => pages.updatePageIcon(pageId, icon, windowId),
  'pages:reorder': ({ pages }, { boardId, orderedIds }) => pages.reorderPages(boardId, orderedIds),
  'pages:soft-delete': ({ pages }, { pageId }, windowId) => pages.softDeletePage(pageId, windowId),
  'pages:get': ({ pages }, { pageId }) => pages.getPage(pageId),
  'pages:update-content': ({ pages }, { pageId, content, revision }, windowId) =>
    pages.updatePageContent(pageId, content, revision, windowId),
  'pages:acquire-edit': ({ lease }, { pageId }, windowId) => lease.acquire(pageId, windowId),
  'pages:renew-edit': ({ lease }, { pageId }, windowId) => lease.renew(pageId, windowId),
  'pages:release-edit': ({ lease }, { pageId }, windowId) => lease.release(pageId, windowId),
  'pages:edit-status': ({ lease }, { pageId }) => lease.status(pageId),
  'pages:note-card-pending': async ({ notes }, { boardId }) => ({ success: true, notes: await notes.pending(boardId) }),
  'pages:note-card-mark-placed': async ({ notes }, { boardId, pageIds, cardRemoved }) => ({
    success: true,
    placed: await notes.markPlaced(boardId, pageIds, cardRemoved),
  }),
  'pages:mobile-photo-pending': async ({ photos }, { boardId, canvasId }) => ({
    success: true,
    photos: await photos.pending(boardId, canvasId),
  }),
  'pages:mobile-photo-mark-placed': async ({ photos }, { boardId, photoIds, cardRemoved }) => ({
    success: true,
    placed: await photos.markPlaced(boardId, photoIds, cardRemoved),
  }),
  'pages:mobile-photo-send': async ({ photos }, { boardId, canvasId, expectedUserId, photo }) => ({
    success: true,
    id: await photos.send({ boardId, canvasId, expectedUserId, photo }),
  }),
  'pages:get-business-profile': ({ profile }) => profile.getBusinessProfile(),
  'pages:save-business-profile': ({ profile }, { supplier }) => profile.saveBusinessProfile(supplier),
};

/**
 * Holds the promise rather than its result, so that requests which arrive during loading wait for
 * the same services. A second set would get placement services with other session ids, and would
 * claim notes and photos as a different session.
 */
let opened: Promise<Services> | null = null;

/**
 * Loads no service; that waits until answer runs for the first time. The cast is needed because
 * Object.keys returns plain strings.
 */
export function register(channels: AppChannels): void {
  handleChannels(channels, Object.keys(OPERATIONS) as PageChannel[], answer);
}

/**
 * Runs the operation of one channel and turns whatever it throws into an answer with success:
 * false, so the services can report failures by throwing coded errors.
 */
async function answer(name: PageChannel, sent: unknown, { sender }: ChannelEvent): Promise<object> {
  // The compiler can't tie the argument's type to a name known only at run time, so the argument
  // is passed as unknown. The types in the table therefore prove nothing about what a window
  // really sent.
  const operation = OPERATIONS[name] as (services: Services, sent: unknown, windowId: string) => Promise<object>;
  try {
    // The assignment happens before the first await, so two requests in quick succession can't
    // both open the services.
    opened ??= openServices();
    // The await after return matters: without it, a rejected operation would leave the function
    // past the catch block. Null and undefined become an empty object, so the operations can
    // destructure their argument. The sender's id serves as the window id for leases and saves.
    return await operation(await opened, sent ?? {}, String(sender.id));
  } catch (error) {
    // The database denied access, so its access rules must be wrong.
    if (codeOf(error) === '42501') console.error('[pages] RLS denied — policy/grant misconfig:', error);
    // The log gets the whole error, while the page gets just the text that errorTextForPage makes
    // of it.
    console.error('[pages] IPC handler failed:', error);
    return { success: false, error: errorTextForPage(error, 'pages_request_failed') };
  }
}

/**
 * Imports the modules in parallel and connects them. The names on the left are matched by
 * position, so they must keep the order of the imports.
 */
async function openServices() {
  const [{ createPageEditLease }, { createPagesRepository }, placements, profile, images, teamAssets] =
    await Promise.all([
      import('./pageEditLease.ts'),
      import('./pagesRepository.ts'),
      import('./placements.ts'),
      import('./estimateBusinessProfile.ts'),
      import('./teamPageImageUpload.ts'),
      import('../teamAssets/teamAssetDesktopClient.ts'),
    ]);
  // One lease object is shared by the edit channels, the repository and the image upload, so all
  // three work with the same state of who edits a page.
  const lease = createPageEditLease();
  const pages = createPagesRepository({ lease });
  const parts = { pages, lease, client: teamAssets.teamAssetDesktopClient };
  return {
    lease,
    pages,
    // Binds the shared parts, so that the table passes just the image and the window id.
    uploadImage: (image: TeamPageImage, windowId: string) => images.uploadTeamPageImage(parts, image, windowId),
    notes: placements.createNoteCardPlacements(),
    photos: placements.createMobilePhotoPlacements(),
    profile,
  };
}
