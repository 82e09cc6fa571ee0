/**
 * The account's own picture. Only the lists of people on boards have a copy that windows may show, so it is read from any
 * board outside of teams.
 */
import { useEffect } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { resolveBoardAuthority } from '../../../shared/board/access/boardAuthority.ts';
import type { ProjectRecord } from '../../../shared/board/records.ts';
import type { SessionUser } from '../../../shared/channels/auth.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { invokeMain } from '../../bridge/index.ts';
import { projects } from '../index.ts';
import { readFellows } from './people.ts';

const ownPicture = createStore<{ picture: string | null }>(() => ({ picture: null }));
let isAsked = false;

/** Null for an account without a picture, and until it is known. */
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

async function readOwnPicture(userId: string, boardId: string): Promise<void> {
  try {
    const people = await readFellows(boardId, invokeMain);
    ownPicture.setState({ picture: people.find((person) => person.userId === userId)?.picture ?? null });
  } catch (error) {
    // The next screen that shows the account asks again.
    isAsked = false;
    console.warn('[share] the own picture could not be read:', messageOf(error));
  }
}
