/** Schemas for the ids and texts of teams, used by the program and the server. */
import { z } from 'zod';

const idWith = (prefix: string, longest: number) =>
  z.string().regex(new RegExp(`^${prefix}_[A-Za-z0-9_-]{1,${longest}}$`));

export const organizationId = idWith('org', 120);
export const teamProjectId = idWith('teamproj', 140);
export const teamFolderId = idWith('teamfolder', 140);
export const teamBoardId = idWith('teamboard', 140);

/** Also returns true for invalid ids, so that a request on a team board is never treated as a personal one. */
export function namesTeamBoard(boardId: unknown): boolean {
  return typeof boardId === 'string' && boardId.trim().startsWith('teamboard_');
}

export function isOrganizationId(value: unknown): value is string {
  return organizationId.safeParse(value).success;
}

/** The roles that can be assigned. Ownership has to be transferred. */
export const assignableTeamRole = z.enum(['admin', 'editor']);

const text = z.string().trim();
const hasControlCharacter = (value: string) => /\p{Cc}/u.test(value);
const codePoints = (value: string) => [...value].length;

export const organizationName = text.refine(
  (name) => name !== '' && codePoints(name) <= 120 && !hasControlCharacter(name),
);

/**
 * The program rejects a whole list of boards if one of the names has more than 120 UTF-16 code units. 120 emoji have
 * 240, so the server must not store such a name.
 */
export const listedName = organizationName.refine((name) => name.length <= 120);

export const emailAddress = text
  .toLowerCase()
  .min(3)
  .max(320)
  .regex(/^[^\s@]+@[^\s@]+$/);

/** Two Korean syllables can be a complete name. Other scripts need three characters. */
export const peopleQuery = text
  .toLowerCase()
  .refine(
    (query) =>
      codePoints(query) >= (/^[가-힣]+$/.test(query) ? 2 : 3) &&
      codePoints(query) <= 120 &&
      !hasControlCharacter(query),
  );
