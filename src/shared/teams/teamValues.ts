/** The ids and texts of teams, as programs send them and as the server accepts them. */
import { z } from 'zod';

const idWith = (prefix: string, longest: number) =>
  z.string().regex(new RegExp(`^${prefix}_[A-Za-z0-9_-]{1,${longest}}$`));

export const organizationId = idWith('org', 120);
export const teamProjectId = idWith('teamproj', 140);
export const teamFolderId = idWith('teamfolder', 140);
export const teamBoardId = idWith('teamboard', 140);

/** Also true for a malformed id, so that no request on a team board passes for a personal one. */
export function namesTeamBoard(boardId: unknown): boolean {
  return typeof boardId === 'string' && boardId.trim().startsWith('teamboard_');
}

export function isOrganizationId(value: unknown): value is string {
  return organizationId.safeParse(value).success;
}

/** The roles that can be given; ownership changes hands in a transfer. */
export const assignableTeamRole = z.enum(['admin', 'editor']);

const text = z.string().trim();
const hasControlCharacter = (value: string) => /\p{Cc}/u.test(value);
const codePoints = (value: string) => [...value].length;

export const organizationName = text.refine(
  (name) => name !== '' && codePoints(name) <= 120 && !hasControlCharacter(name),
);

/**
 * Every program refuses a whole list of boards for one name that is longer in UTF-16 units. 120 emoji are 240 units, so
 * the server must refuse such a name before it stores it.
 */
export const listedName = organizationName.refine((name) => name.length <= 120);

export const emailAddress = text
  .toLowerCase()
  .min(3)
  .max(320)
  .regex(/^[^\s@]+@[^\s@]+$/);

/** Two Hangul syllables can be a whole name; other scripts need three letters. */
export const peopleQuery = text
  .toLowerCase()
  .refine(
    (query) =>
      codePoints(query) >= (/^[가-힣]+$/.test(query) ? 2 : 3) &&
      codePoints(query) <= 120 &&
      !hasControlCharacter(query),
  );
