/**
 * Channels that are registered here for other services. The word before the colon is the area, which is also the prefix
 * of its error codes.
 */
import type { Calls } from '../../../../shared/channels/index.ts';

export type ExtensionRoute =
  /** Runs for the signed-in account. The answer is discarded if the account changes meanwhile. */
  | 'account'
  /** Like 'account', but valid only for the sign-in that the page has seen. */
  | 'sign-in'
  /** Runs for the page that sent the request, after refreshing the session if necessary. */
  | 'page'
  /** Runs for the page that sent the request. Its service refreshes the session itself. */
  | 'direct'
  /** Runs for any page and any account. */
  | 'open';

export const EXTENSION_ROUTES = {
  'board-share:list-inbox': 'account',
  'board-share:search-users': 'account',
  'board-share:check-team-node-delete': 'account',
  'board-share:list-profiles': 'account',
  'board-share:get-access': 'account',
  'board-share:create-invite': 'account',
  'board-share:respond-invite': 'account',
  'board-share:revoke-access': 'account',
  'board-share:update-role': 'account',
  'board-share:set-mode': 'account',
  'board-share:read-self-leave-snapshot': 'sign-in',
  'board-share:leave-access': 'sign-in',
  'board-share:start-preparation': 'page',
  'board-share:get-preparation-status': 'page',
  'board-share:solo-eligibility': 'page',
  'board-share:solo-migrate': 'page',
  'board-share:solo-settle': 'page',
  'board-share:presence-summary': 'page',
  'board-share:subscribe-invites': 'page',
  'board-share:unsubscribe-invites': 'direct',
  'board-share:team-external-list-inbox': 'direct',
  'board-share:team-external-list-access': 'direct',
  'board-share:team-external-invite': 'direct',
  'board-share:team-external-respond': 'direct',
  'board-share:team-external-revoke': 'direct',

  'project-share:search-users': 'account',
  'project-share:list-inbox': 'account',
  'project-share:list-members': 'account',
  'project-share:list-profiles': 'account',
  'project-share:create-invite': 'account',
  'project-share:respond-invite': 'account',
  'project-share:leave-access': 'account',
  'project-share:revoke-access': 'account',
  'project-share:update-role': 'account',

  'board-review:get-snapshot': 'account',
  'board-review:create-thread': 'account',
  'board-review:add-comment': 'account',
  'board-review:set-resolution': 'account',
  'board-review:delete-comment': 'account',
  'board-review:delete-thread': 'account',
  'board-review:subscribe': 'page',
  'board-review:unsubscribe': 'open',

  'board-live-review:subscribe': 'page',
  'board-live-review:unsubscribe': 'open',

  'board-collaboration:connect': 'page',
  'board-collaboration:apply-update': 'direct',
  'board-collaboration:disconnect': 'open',

  'link-invite:create': 'direct',
  'link-invite:list': 'direct',
  'link-invite:revoke': 'direct',
  'link-invite:inspect': 'direct',
  'link-invite:accept': 'direct',
  'link-invite:peek-pending': 'open',
  'link-invite:clear-pending': 'open',

  'public-board-link:guest-presence': 'page',
  'public-board-link:state': 'direct',
  'public-board-link:list': 'direct',
  'public-board-link:enable': 'direct',
  'public-board-link:disable': 'direct',
  'public-board-link:create': 'direct',
  'public-board-link:update': 'direct',
  'public-board-link:revoke': 'direct',

  'team-organization:create-organization': 'direct',
  'team-organization:create-folder': 'direct',
  'team-organization:create-board': 'direct',
  'team-organization:rename-folder': 'direct',
  'team-organization:move-board': 'direct',
  'team-organization:star-board': 'account',
  'team-organization:rename-board': 'direct',
  'team-organization:delete-folder': 'direct',
  'team-organization:read-membership': 'direct',
  'team-organization:search-members': 'direct',
  'team-organization:invite-member': 'direct',
  'team-organization:accept-invite': 'direct',
  'team-organization:update-name': 'direct',
  'team-organization:change-role': 'direct',
  'team-organization:revoke-member': 'direct',
  'team-organization:request-owner-transfer': 'direct',
  'team-organization:cancel-owner-transfer': 'direct',
  'team-organization:accept-owner-transfer': 'direct',
} as const satisfies Partial<Record<keyof Calls, ExtensionRoute>>;

export type ExtensionChannel = keyof typeof EXTENSION_ROUTES;
export type AccountChannel = ChannelsOf<'account' | 'sign-in'>;
export type PageChannel = Exclude<ExtensionChannel, AccountChannel>;

export function isAccountChannel(name: ExtensionChannel): name is AccountChannel {
  return ['account', 'sign-in'].includes(EXTENSION_ROUTES[name]);
}

type ChannelsOf<Route extends ExtensionRoute> = {
  [Name in ExtensionChannel]: (typeof EXTENSION_ROUTES)[Name] extends Route ? Name : never;
}[ExtensionChannel];
