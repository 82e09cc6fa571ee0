/**
 * Registers the channels of sharing, reviews, collaboration, links and teams. This module checks the account and
 * refreshes the session; the other service does the work.
 */
import type { Page } from '../../../../desktop/contract.ts';
import type { Messages } from '../../../../shared/channels/index.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import type { AppChannels } from '../../../bridge/channels.ts';
import {
  ensureProjectAuthBoundary,
  projectCoordinator,
  runBoardAccountOperation,
  runBoardSessionOperation,
} from '../projectCoordinator.ts';
import { projectExtensions } from '../projectExtensions.ts';
import { pendingInviteLink } from '../sharing/pendingInviteLink.ts';
import {
  type ChannelFence,
  requiring,
  validateExpectedBoardAccount,
  validateExpectedBoardSelfLeaveFence,
} from './channelFences.ts';
import { EXTENSION_ROUTES, type ExtensionChannel, type ExtensionRoute, isAccountChannel } from './extensionRoutes.ts';

/** These requests are sent at every start, so they are answered without loading a service. */
const ANSWERS_WITHOUT_SERVICE: Readonly<Partial<Record<ExtensionChannel, (payload: LooseRecord) => LooseRecord>>> = {
  'link-invite:peek-pending': () => ({ token: pendingInviteLink.peekPendingToken() }),
  'link-invite:clear-pending': ({ token }) => ({ success: pendingInviteLink.clearPendingToken(token) }),
};

export function registerExtensionChannels(channels: AppChannels): void {
  for (const name of Object.keys(EXTENSION_ROUTES) as ExtensionChannel[]) {
    const route = EXTENSION_ROUTES[name];
    const area = name.slice(0, name.indexOf(':')).replaceAll('-', '_');
    const fence = fenceOf(route, area);
    const unavailable = Object.freeze({ ok: false, success: false, error: `${area}_unavailable` });
    // Each service returns the answers that `Calls` declares. This loop handles all of them, so their types are lost
    // here.
    channels.handle(name, async (input: unknown, { sender }): Promise<never> => {
      const payload = recordOf(input);
      const answer = fence(payload) ?? (await askService(name, { route, area, fence, payload, sender }));
      return { ...(answer ?? ANSWERS_WITHOUT_SERVICE[name]?.(payload) ?? unavailable) } as never;
    });
  }
  channels.handle('board-collaboration:has-unconfirmed-changes', () => ({
    ok: true,
    unconfirmed: projectCoordinator.hasUnconfirmedBoardCollaborationChanges(),
  }));
  passOn(channels, 'board-collaboration:set-awareness', '[board-collaboration] IPC awareness failed:');
  passOn(channels, 'board-live-review:publish', '[board-live-review] IPC publish failed:');
}

function fenceOf(route: ExtensionRoute, area: string): ChannelFence {
  if (route === 'open') return () => null;
  if (area === 'board_collaboration') return validateExpectedBoardAccount;
  return route === 'sign-in' ? validateExpectedBoardSelfLeaveFence : requiring(`${area}_expected_user_required`);
}

interface Question {
  route: ExtensionRoute;
  area: string;
  fence: ChannelFence;
  payload: LooseRecord;
  sender: Page;
}

/** Returns null if no service handles the channel yet. */
async function askService(name: ExtensionChannel, { route, area, fence, payload, sender }: Question) {
  if (route !== 'direct' && route !== 'open') {
    await ensureProjectAuthBoundary();
    // Another account may have signed in meanwhile.
    const refusal = fence(payload);
    if (refusal) return refusal;
  }
  if (!isAccountChannel(name)) return (await projectExtensions.pageChannels[name]?.(payload, sender)) ?? null;
  const operation = projectExtensions.accountChannels[name];
  if (!operation) return null;
  const run = (client: Parameters<typeof operation>[0], userId: string) => operation(client, userId, payload);
  return route === 'account' ? runBoardAccountOperation(payload, run, area) : runBoardSessionOperation(payload, run);
}

/** For one-way messages. Nobody waits for a result, so an error is only logged. */
function passOn(channels: AppChannels, name: keyof Messages, log: string): void {
  channels.on(name, async (payload, { sender }) => {
    try {
      await projectExtensions.pageChannels[name]?.(recordOf(payload), sender);
    } catch (error) {
      console.warn(log, messageOf(error));
    }
  });
}
