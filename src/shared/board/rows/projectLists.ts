/** Lists of folders in memory: first the account's own, then shared ones, then those of teams. */
import { isRecord, type LooseRecord } from '../../records/looseValues.ts';
import { isBoardReadOnly, isProjectReadOnly, isTeamProjectAccess } from '../access/boardAccessMode.ts';

/** Returns copies of the account's own folders with its own boards. Only these may be cached, saved and changed. */
export function filterWritableProjects<Project extends object = LooseRecord>(
  projects: readonly Project[] | null | undefined,
): Project[] {
  // The folder objects and their lists of boards are new, so the input stays unchanged, but the
  // boards in them are the same objects as before. A folder whose boards are all filtered out
  // remains with an empty list.
  return recordsOf<Project>(projects)
    .filter((project) => hasId(project) && !isProjectReadOnly(project))
    .map((project) => ({
      ...project,
      boards: recordsOf(project.boards).filter((board) => hasId(board) && !isBoardReadOnly(board)),
    }));
}

/**
 * Replaces the shared folders and keeps the team folders that are already in `projects`. Entries
 * of `sharedProjects` that are not read-only are dropped.
 */
export function mergeSharedProjectsInMemory<Project extends object = LooseRecord>(
  projects: readonly Project[] | null | undefined,
  sharedProjects: readonly Project[] | null | undefined,
): Project[] {
  return [
    ...filterWritableProjects<Project>(projects),
    ...recordsOf<Project>(sharedProjects).filter(isSharedProject),
    ...recordsOf<Project>(projects).filter(isTeamProjectAccess),
  ];
}

/**
 * The counterpart for teams: shared folders are kept from `projects`, and team folders come only
 * from `teamProjects`.
 */
export function mergeTeamProjectsInMemory<Project extends object = LooseRecord>(
  projects: readonly Project[] | null | undefined,
  teamProjects: readonly Project[] | null | undefined,
): Project[] {
  return [
    ...filterWritableProjects<Project>(projects),
    ...recordsOf<Project>(projects).filter(isSharedProject),
    ...recordsOf<Project>(teamProjects).filter(isTeamProjectAccess),
  ];
}

/**
 * Team folders are excluded here because a read-only one would otherwise appear in both the shared
 * and the team group.
 */
function isSharedProject(project: LooseRecord): boolean {
  return isProjectReadOnly(project) && !isTeamProjectAccess(project);
}

function hasId(record: LooseRecord): boolean {
  return Boolean(record.id);
}

/**
 * Anything but an array gives an empty list, and entries that are not records are dropped, so
 * callers can pass null.
 */
function recordsOf<Item extends object>(value: unknown): (Item & LooseRecord)[] {
  return Array.isArray(value) ? value.filter(isRecord as (item: unknown) => item is Item & LooseRecord) : [];
}
