/** Reads and changes the guest links of a project. */

import { useCallback, useEffect, useState } from 'react';
import type {
  GuestLinkPresence,
  PublicBoardLink,
  PublicBoardLinkBoardEntry,
  PublicBoardLinkCalls,
  PublicBoardLinkState,
} from '../../../shared/channels/publicBoardLink.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { invokeMain } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { commonFailureTextOr } from '../../platform/errors/commonFailures.ts';
import { accountOfCommand } from '../../project/teams/teamCommands.ts';
import { addToast } from '../../ui/index.ts';
import { copyLink } from './copyLink.ts';
import { answerOrNull, isSuccess, useRetry } from './readLinks.ts';

export type GuestsOnLink = GuestLinkPresence['links'][number];

export interface GuestLinks {
  state: PublicBoardLinkState | 'loading' | 'failed';
  /** The key is the link id. Links without guests are missing. Empty if the guests could not be loaded. */
  guests: ReadonlyMap<string, GuestsOnLink>;
  reload: () => Promise<void>;
}

export function useGuestLinks(boardId: ProjectId, { isPaused }: { isPaused: boolean }): GuestLinks {
  const [state, setState] = useState<GuestLinks['state']>('loading');
  const [guests, setGuests] = useState<GuestLinks['guests']>(new Map());
  const reload = useCallback(async () => {
    const account = accountOfCommand();
    const [links, presence] = await Promise.all([
      answerOrNull(() => invokeMain('public-board-link:state', { ...account, boardId })),
      answerOrNull(() =>
        invokeMain('public-board-link:guest-presence', { expectedUserId: account.expectedUserId, boardId }),
      ),
    ]);
    setState((held) => links ?? (typeof held === 'object' ? held : 'failed'));
    setGuests(new Map(presence?.links.map((link) => [link.linkId, link])));
  }, [boardId]);
  useRetry(state === 'failed', reload);
  // biome-ignore lint/correctness/useExhaustiveDependencies(isPaused): turning on sharing can revoke links
  useEffect(() => {
    void reload();
    // Update the guests, because they may have changed while the window was in the background.
    const refresh = () => void reload();
    addEventListener('focus', refresh);
    return () => removeEventListener('focus', refresh);
  }, [reload, isPaused]);
  useEffect(() => {
    // The server disconnects all guests when sharing is turned off.
    if (isPaused) setGuests(new Map());
  }, [isPaused]);
  return { state, guests, reload };
}

/** Lists the boards with valid links that the account can manage. */
export async function listBoardsWithGuestLinks(): Promise<readonly PublicBoardLinkBoardEntry[]> {
  const answer = await invokeMain('public-board-link:list', accountOfCommand());
  if (!answer.success) throw codedError(answer.error);
  return answer.boards;
}

export interface PausedLink {
  name: string;
  /** Returns false after a failure, which is already shown to the user. */
  revoke: () => Promise<boolean>;
}

/** Returns the links that will open boards again when the private project is shared. Throws if they can't be read. */
export async function readPausedLinks(boardId: ProjectId): Promise<PausedLink[]> {
  const answer = await invokeMain('public-board-link:state', { ...accountOfCommand(), boardId });
  if (!isSuccess(answer)) {
    // A project that was just created can have none, and the server may not know it yet.
    if (UNKNOWN_PROJECT.includes(answer.error)) return [];
    throw codedError(answer.error);
  }
  return answer.canvases.flatMap(({ canvasId, url, links }) => [
    ...(url
      ? [{ name: i18n.t('share:guestLink.names.view'), revoke: () => disableGuestLink({ boardId, canvasId }) }]
      : []),
    ...links
      .filter(({ expired }) => !expired)
      .map(({ id: linkId, label, kind }) => ({
        name: label || i18n.t(`share:guestLink.names.${kind}`),
        revoke: () => revokeGuestLink({ boardId, linkId }),
      })),
  ]);
}

const UNKNOWN_PROJECT: readonly string[] = ['public_board_link_board_not_found', 'http_404'];

type WishOf<Name extends keyof PublicBoardLinkCalls> = Omit<
  PublicBoardLinkCalls[Name]['argument'],
  'expectedUserId' | 'expectedAccountScope'
>;
export type NewGuestLink = WishOf<'public-board-link:create'>;
export type GuestLinkChanges = WishOf<'public-board-link:update'>;

/** Returns false after a failure, which is already shown to the user. */
export async function createGuestLink(wish: NewGuestLink): Promise<boolean> {
  const answer = await attempt(() => invokeMain('public-board-link:create', { ...accountOfCommand(), ...wish }));
  if (answer) await copyGuestLink(answer.link);
  return answer !== null;
}

export async function updateGuestLink(changes: GuestLinkChanges): Promise<boolean> {
  return (await attempt(() => invokeMain('public-board-link:update', { ...accountOfCommand(), ...changes }))) !== null;
}

export async function revokeGuestLink(link: WishOf<'public-board-link:revoke'>): Promise<boolean> {
  return (await attempt(() => invokeMain('public-board-link:revoke', { ...accountOfCommand(), ...link }))) !== null;
}

export async function disableGuestLink(board: WishOf<'public-board-link:disable'>): Promise<boolean> {
  return (await attempt(() => invokeMain('public-board-link:disable', { ...accountOfCommand(), ...board }))) !== null;
}

export function copyGuestLink({ url }: Pick<PublicBoardLink, 'url'>): Promise<void> {
  return copyLink(url, i18n.t('share:guestLink.copied'));
}

async function attempt<Answer extends { success: boolean }>(
  run: () => Promise<Answer>,
): Promise<Extract<Answer, { success: true }> | null> {
  try {
    const answer = await run();
    if (isSuccess(answer)) return answer;
    throw codedError('error' in answer ? String(answer.error) : 'public_board_link_request_failed');
  } catch (error) {
    console.warn('[share] a guest link was not changed:', codeOf(error) ?? messageOf(error));
    const isFull = codeOf(error) === 'public_board_link_limit';
    const text = i18n.t(isFull ? 'share:guestLink.failed.limit' : 'share:guestLink.failed.other');
    const message = commonFailureTextOr(error, text);
    addToast({ type: 'error', message, replaceKey: 'share-link' });
    return null;
  }
}
