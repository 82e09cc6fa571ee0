/**
 * The account's own profile picture. Windows can read it only from the list of people on a board, so it is loaded from
 * any board that doesn't belong to a team.
 */

import { useEffect } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { resolveBoardAuthority } from '../../../shared/board/access/boardAuthority.ts';
import type { ProjectRecord } from '../../../shared/board/records.ts';
import type { SessionUser } from '../../../shared/channels/auth.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { invokeMain } from '../../bridge/index.ts';
import { projects } from '../index.ts';
import { readOtherMembers } from './people.ts';

const ownPicture = createStore<{ picture: string | null }>(() => ({ picture: null }));
let isAsked = false;

/** Returns null until the picture is loaded, or if the account has none. */
export function useOwnPicture({ id, user_metadata: provided }: SessionUser): string | null {
  const hasPicture = Boolean(provided?.avatar_url ?? provided?.picture);
  const boardId = useStore(projects.store, (state) => (hasPicture ? personalBoardOf(state.projects) : null));
  useEffect(() => {
    if (!boardId || isAsked) return;
    isAsked = true;
    void readOwnPicture(id, boardId);
  }, [id, boardId]);
  return useStore(ownPicture, ({ picture }) => picture);
}

function personalBoardOf(folders: readonly ProjectRecord[]): string | null {
  for (const folder of folders) {
    const found = folder.boards.find((board) => resolveBoardAuthority({ board, project: folder }).ownership !== 'team');
    if (found) return found.id;
  }
  return null;
}

async function readOwnPicture(userId: string, boardId: ProjectId): Promise<void> {
  try {
    const people = await readOtherMembers(boardId, invokeMain);
    ownPicture.setState({ picture: people.find((person) => person.userId === userId)?.picture ?? null });
  } catch (error) {
    // Allow a new attempt the next time that the account is shown.
    isAsked = false;
    console.warn('[share] the own picture could not be read:', messageOf(error));
  }
}
