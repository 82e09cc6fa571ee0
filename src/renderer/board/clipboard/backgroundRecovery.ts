import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import type { AccountScope } from '../../bridge/index.ts';

interface PasteRecovery {
  admits?: (place: { accountScope: AccountScope; boardId: ProjectId }) => boolean;
}

/**
 * Resumes a paste that was interrupted by a crash or a lost connection. Returns false if there is nothing to resume.
 * Errors are only logged.
 */
export function admitBackgroundClipboardRecovery(
  recovery: PasteRecovery | null | undefined,
  {
    accountScope,
    boardId,
    resume,
  }: { accountScope: AccountScope; boardId: ProjectId; resume?: () => Promise<unknown> },
): boolean {
  if (!resume || !recovery?.admits?.({ accountScope, boardId })) return false;
  void Promise.resolve()
    .then(resume)
    .catch((error) => {
      console.warn(`[board-clipboard] background recovery failed ${codeOf(error) || messageOf(error) || 'unknown'}`);
    });
  return true;
}
