/** How the owner of somebody else's board is named in lists. */
import type { LooseRecord } from '../../../shared/records/looseValues.ts';
import { isUuid } from '../../../shared/records/shapes.ts';

export interface OwnerLabel {
  label: string;
  kind: 'full-email' | 'display-name';
}

const EMAIL = /[^\s<>@]+@[^\s<>@]+\.[^\s<>@]+/;

/** Null where nobody is named: a bare id says nothing to anybody. */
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
