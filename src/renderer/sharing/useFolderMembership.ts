import { useEffect, useState } from 'react';
import type { BoardRecord } from '../../shared/board/records.ts';
import type { FolderMembership } from '../../shared/channels/projectShare.ts';
import { messageOf } from '../../shared/errors/codedError.ts';
import { textOf } from '../../shared/records/looseValues.ts';
import { invokeMain } from '../bridge/index.ts';

/** In the folder in which somebody else keeps this project. Null for whoever was invited to the project alone. */
export function useFolderMembership(board: BoardRecord, expectedUserId: string): FolderMembership | null {
  const projectId = textOf(board.ownerProjectId);
  const [membership, setMembership] = useState<FolderMembership | null>(null);
  useEffect(() => {
    if (!projectId) return;
    let isWanted = true;
    invokeMain('project-share:list-profiles', { expectedUserId, projectId }).then(
      (answer) => {
        if (isWanted && answer.success && answer.ownMembership) setMembership({ projectId, ...answer.ownMembership });
      },
      (error) => console.warn('[share] the folder could not be read:', messageOf(error)),
    );
    return () => {
      isWanted = false;
    };
  }, [expectedUserId, projectId]);
  return membership?.projectId === projectId ? membership : null;
}
