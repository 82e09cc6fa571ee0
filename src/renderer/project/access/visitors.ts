/**
 * Shows who is currently on the boards of a list. The data is loaded when cards appear and when the window gets the
 * focus, never by a timer. If loading fails, the cards show nobody.
 */

import { useEffect } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { createDebouncedRun } from '../../../shared/async/debouncedRun.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import type { PersonProfile } from '../../board/people/people.ts';
import { captureAccountScope, invokeMain, isAccountScopeCurrent } from '../../bridge/index.ts';
import { createBoardProfiles } from '../live/boardProfiles.ts';

export interface Visitors {
  /** The number of people, without the account itself. */
  count: number;
  /** At most three. People without a known name are missing. */
  people: readonly (PersonProfile & { userId: string })[];
}

const MOST_BOARDS = 100;
const ASK_TIMES = { delayMs: 150, maxWaitMs: 600 };

const visitors = createStore<Readonly<Record<string, Visitors>>>(() => ({}));
const shown = new Set<string>();
const profiles = new Map<string, ReturnType<typeof createBoardProfiles>>();
const reading = createDebouncedRun(() => void readVisitors(), ASK_TIMES);

/** Pass null for a board that nobody else can open. */
export function useVisitors(boardId: ProjectId | null): Visitors | undefined {
  useEffect(() => {
    if (!boardId) return;
    if (shown.size === 0) addEventListener('focus', reading.schedule);
    shown.add(boardId);
    reading.schedule();
    return () => {
      shown.delete(boardId);
      if (shown.size === 0) removeEventListener('focus', reading.schedule);
    };
  }, [boardId]);
  return useStore(visitors, (held) => (boardId ? memberOf(held, boardId) : undefined));
}

async function readVisitors(): Promise<void> {
  const boardIds = [...shown].slice(0, MOST_BOARDS);
  const scope = captureAccountScope();
  const { userId } = scope;
  if (!boardIds.length || !userId) return;
  const answer = await invokeMain('board-share:presence-summary', { expectedUserId: userId, boardIds }).catch(
    () => null,
  );
  const present = answer?.success ? answer.boards : [];
  const named = await Promise.all(
    present.map(async ({ boardId, count, userIds }) => {
      const known = profiles.get(boardId) ?? createBoardProfiles({ userId, boardId }, invokeMain);
      profiles.set(boardId, known);
      await known.learn(userIds);
      const people = userIds.flatMap((id) => {
        const profile = known.profiles.getState().get(id);
        return profile ? [{ ...profile, userId: id }] : [];
      });
      return [boardId, { count, people }] as const;
    }),
  );
  if (isAccountScopeCurrent(scope)) visitors.setState(Object.fromEntries(named), true);
}
