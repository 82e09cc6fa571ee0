import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { AccountScope } from '../../bridge/index.ts';

interface PasteRecovery {
  admits?: (place: { accountScope: AccountScope; boardId: string }) => boolean;
}

/** Takes up a paste that a crash or a lost connection interrupted, beside whatever else happens. */
export function admitBackgroundClipboardRecovery(
  recovery: PasteRecovery | null | undefined,
  { accountScope, boardId, resume }: { accountScope: AccountScope; boardId: string; resume?: () => Promise<unknown> },
): boolean {
  if (!resume || !recovery?.admits?.({ accountScope, boardId })) return false;
  void Promise.resolve()
    .then(resume)
    .catch((error) => {
      console.warn(`[board-clipboard] background recovery failed ${codeOf(error) || messageOf(error) || 'unknown'}`);
    });
  return true;
}
