/** Names the owner of a shared board in lists. */
import { isTeamProjectAccess } from '../../../shared/board/access/boardAccessMode.ts';
import type { LooseRecord } from '../../../shared/records/looseValues.ts';
import { isUuid } from '../../../shared/records/shapes.ts';
import { i18n } from '../../locales/index.ts';
import { teamNameOf } from '../folderNames.ts';
import { kindOf, type ProjectItem } from '../projectItems.ts';

export interface OwnerLabel {
  label: string;
  kind: 'full-email' | 'display-name';
}

/** Returns the name of the team or the user that owns the project. Returns null for the account's own projects. */
export function ownerNameOf(item: ProjectItem): string | null {
  const { board, folder } = item;
  if (isTeamProjectAccess(folder)) return teamNameOf(folder);
  if (kindOf(item) !== 'shared') return null;
  return resolveOwnerLabel(board, folder)?.label ?? i18n.t('common:boardList.where.shared');
}

/** Returns the name and the owner for lists that show only one text for each project. */
export function projectLabel(item: ProjectItem): string {
  return [item.board.name, ownerNameOf(item)].filter(Boolean).join(' · ');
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
