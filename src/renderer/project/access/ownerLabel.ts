/** Names the owner of a shared board in lists. */
import type { LooseRecord } from '../../../shared/records/looseValues.ts';
import { isUuid } from '../../../shared/records/shapes.ts';

export interface OwnerLabel {
  label: string;
  kind: 'full-email' | 'display-name';
}

const EMAIL = /[^\s<>@]+@[^\s<>@]+\.[^\s<>@]+/;

/** Returns null if there is no name or address, because an id would mean nothing to the user. */
export function resolveOwnerLabel(board: LooseRecord, project: LooseRecord): OwnerLabel | null {
  const names = [board, project].flatMap(({ sharedOwnerDisplayName, ownerDisplayName }) => [
    sharedOwnerDisplayName,
    ownerDisplayName,
  ]);
  const name = names.find((text): text is string => typeof text === 'string' && text.trim() !== '')?.trim();
  if (!name || isUuid(name.toLowerCase())) return null;
  const [email] = EMAIL.exec(name) ?? [];
  return email ? { label: email, kind: 'full-email' } : { label: name, kind: 'display-name' };
}
