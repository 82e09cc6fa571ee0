/** The edit leases of sheets, in the form that windows receive. */
import type { SheetEditLease } from '../../../shared/channels/sheets.ts';
import type { LooseRecord } from '../../../shared/records/looseValues.ts';
import { codeOrNull, shownEmail, shownName } from '../pages/heldLeases.ts';

export function publicLease(answer: LooseRecord, holder: LooseRecord = answer): SheetEditLease {
  const isByOther = isLocked(answer) && answer.heldByCurrentUser !== true;
  const displayName = shownName(holder.holderDisplayName);
  const email = shownEmail(holder.holderEmail);
  return {
    success: answer.success === true,
    granted: answer.granted === true,
    locked: isLocked(answer),
    heldByCurrentUser: answer.heldByCurrentUser === true,
    expiresAt: typeof answer.expiresAt === 'string' ? answer.expiresAt : null,
    error: codeOrNull(answer.error),
    ...(isByOther && { holderProfile: displayName || email ? { displayName, email } : null }),
  };
}

function isLocked({ locked, error }: LooseRecord): boolean {
  return locked === true || error === 'sheet_edit_locked';
}
