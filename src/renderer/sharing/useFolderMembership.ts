import { useEffect, useState } from 'react';
import type { BoardRecord } from '../../shared/board/records.ts';
import type { FolderMembership } from '../../shared/channels/projectShare.ts';
import { messageOf } from '../../shared/errors/codedError.ts';
import { textOf } from '../../shared/records/looseValues.ts';
import { invokeMain } from '../bridge/index.ts';

/**
 * Returns the account's membership in the owner's folder that contains this project, or null if only the project is
 * shared.
 */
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
