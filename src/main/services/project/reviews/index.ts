/** The channels of board reviews. Their modules are loaded when a window first needs them. */
import type { AccountChannelOperation, ProjectExtensions } from '../projectExtensions.ts';

/**
 * Maps the channel names of board reviews to the functions that handle them, in two groups. An
 * account channel gets a client and an actor and passes them with the input to the repository. A
 * page channel gets the sending window instead, because it works on subscriptions that belong to
 * that window. Neither group loads its service before a first call arrives.
 */
const repository = () => import('./boardReviewRepository.ts');

const accountChannels = {
  'board-review:get-snapshot': async (client, actor, input) =>
    (await repository()).getBoardReviewSnapshot(client, actor, input),
  'board-review:create-thread': async (client, actor, input) =>
    (await repository()).createBoardReviewThread(client, actor, input),
  'board-review:add-comment': async (client, actor, input) =>
    (await repository()).addBoardReviewComment(client, actor, input),
  'board-review:set-resolution': async (client, actor, input) =>
    (await repository()).setBoardReviewThreadResolution(client, actor, input),
  'board-review:delete-comment': async (client, actor, input) =>
    (await repository()).deleteBoardReviewComment(client, actor, input),
  'board-review:delete-thread': async (client, actor, input) =>
    (await repository()).deleteBoardReviewThread(client, actor, input),
} satisfies Record<string, AccountChannelOperation>;

/** Loads the service with the first call. All windows share it. */
function onceLoaded<Service>(load: () => Promise<Service>): () => Promise<Service> {
  // Holds the promise rather than the finished service. If two windows call while the module is
  // still loading, the second gets the same promise and no second service is created.
  let service: Promise<Service> | null = null;
  return () => {
    service ??= load();
    return service;
  };
}

/**
 * One shared instance is required: the subscriptions live in maps inside it, so unsubscribe must
 * reach the instance that handled subscribe.
 */
const notices = onceLoaded(async () => (await import('./reviewNotices.ts')).createReviewNotices());
const live = onceLoaded(async () => (await import('./liveReview.ts')).createLiveReview());

const pageChannels: ProjectExtensions['pageChannels'] = {
  'board-review:subscribe': async (input, sender) => (await notices()).subscribe(input, sender),
  'board-review:unsubscribe': async (input, sender) => (await notices()).unsubscribe(input, sender),
  'board-live-review:subscribe': async (input, sender) => (await live()).subscribe(input, sender),
  'board-live-review:unsubscribe': async (input, sender) => (await live()).unsubscribe(input, sender),
  'board-live-review:publish': async (input, sender) => (await live()).publish(input, sender),
};

export const reviewExtensions: Partial<ProjectExtensions> = { accountChannels, pageChannels };
