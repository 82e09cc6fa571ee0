/** Guests of boards: joining through a link, and checking what their ticket still allows. */
import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import { guestParticipantName } from '../../../src/shared/board/collaboration/presence/participants.ts';
import type { GuestOpening, GuestQuestion } from '../../../src/shared/board/guestPage.ts';
import {
  MAX_PUBLIC_BOARD_LINK_GUESTS,
  type PublicBoardLinkKind,
} from '../../../src/shared/channels/publicBoardLink.ts';
import type { Cloud } from '../../contract.ts';
import { type AttemptLimit, createAttemptLimit } from '../../hosted/auth/attemptLimit.ts';
import { SignInError } from '../../hosted/auth/errors.ts';
import { sha256 } from '../../hosted/auth/oneTimeTokens.ts';
import { isPassword } from '../../hosted/auth/passwords.ts';
import { requireBody } from '../refusal.ts';

/**
 * Tokens and tickets are 32 bytes in base64url without padding, which gives exactly 43 characters:
 * 32 × 8 / 6 is 42.7, rounded up.
 */
const secret = z.string().regex(/^[\w-]{43}$/);
/**
 * A malformed ticket is dropped, so its holder is treated like a new visitor. A malformed token,
 * an overlong field or an unknown key refuses the whole request.
 */
const openingRequest = z.strictObject({
  token: secret,
  ticket: secret.optional().catch(undefined),
  password: z.string().max(200).optional(),
  name: z.string().max(200).optional(),
});

export interface Guest {
  /** Public id of the ticket. */
  id: string;
  /** Null for guests with a view link. */
  name: string | null;
  linkId: string;
  kind: PublicBoardLinkKind;
  boardId: string;
  canvasId: string;
  /** Maximum number of guests who are connected through the link at the same time. Null for view links. */
  maxGuests: number | null;
  showsPreviews: boolean;
}

interface StoredLink extends Record<string, unknown> {
  id: string;
  kind: PublicBoardLinkKind;
  board_id: string;
  canvas_id: string;
  title: string;
  password_hash: string | null;
  revoked_at: Date | null;
  expires_at: Date | null;
  is_deleted: boolean;
  sharing_mode: string;
}

/** Returns null if the ticket is no longer valid. Callers must check the state of the board themselves. */
export async function readGuest({ database, now }: Cloud, ticket: string): Promise<Guest | null> {
  // The ticket keeps a copy of the password hash that the link had when the ticket was issued. A
  // changed password therefore ends earlier tickets, while removing the password leaves them
  // valid. The case has no else branch, so view links get null as their maximum, and edit links
  // without a number of their own get the default.
  const [guest] = await database.sql<Guest & Record<string, unknown>>(
    `select g.guest_id as id, g.name, l.id as "linkId", l.kind, l.board_id as "boardId", l.canvas_id as "canvasId",
       case l.kind when 'edit' then coalesce(l.max_guests, $3) end as "maxGuests", l.shows_previews as "showsPreviews"
     from api.board_link_guests g join api.board_links l on l.id = g.link_id
     where g.ticket_sha256 = $1 and l.revoked_at is null and (l.expires_at is null or l.expires_at > $2)
       and (l.password_hash is null or l.password_hash = g.password_hash)`,
    [sha256(ticket), new Date(now()), MAX_PUBLIC_BOARD_LINK_GUESTS],
  );
  return guest ?? null;
}

/**
 * Keeps one limit per cloud, so that attempts add up across requests. The weak keys let a
 * discarded cloud be collected along with its limit.
 */
const attemptLimits = new WeakMap<Cloud, AttemptLimit>();

function attemptLimitOf(cloud: Cloud): AttemptLimit {
  const known = attemptLimits.get(cloud) ?? createAttemptLimit(cloud.now);
  attemptLimits.set(cloud, known);
  return known;
}

export interface GuestLinkContext {
  cloud: Cloud;
  /** Identifies the visitor, because wrong passwords are counted per visitor. */
  visitor: string;
  /** Returns how many other guests are connected through the link now. */
  countOthers: (guest: Pick<Guest, 'linkId' | 'id' | 'boardId'>) => number;
}

/**
 * Checks the link first, then an existing ticket, then the visitor's answers, and issues a new
 * ticket last. closedReason has to come before readGuest, which doesn't look at whether the board
 * is deleted or still shared.
 */
export async function openLink(
  { cloud, visitor, countOthers }: GuestLinkContext,
  body: unknown,
): Promise<GuestOpening> {
  const { token, ticket, password, name: typedName } = requireBody(openingRequest, body, 'guest_request_invalid');
  const link = await findLink(cloud, token);
  const reason = closedReason(link, cloud.now());
  if (!link || reason) return { status: 'closed', reason: reason ?? 'missing' };
  const { id: linkId, kind, board_id: boardId, canvas_id: canvasId, title, password_hash: passwordHash } = link;
  const opened = { status: 'open', kind, boardId, canvasId, title } as const;

  const known = ticket ? await readGuest(cloud, ticket) : null;
  // A ticket for another link counts as none. A matching one skips the questions, and the guest
  // keeps the same id and name.
  if (ticket && known?.linkId === linkId) {
    // A returning guest needs a free place too, because others may have taken it in the meantime.
    if (isFull(known, countOthers)) return { status: 'closed', reason: 'full' };
    return { ...opened, ticket, guest: known.name === null ? null : { id: known.id, name: known.name } };
  }

  const name = kind === 'edit' ? guestParticipantName(typedName?.trim()) : null;
  const questions: GuestQuestion[] = [
    ...(passwordHash ? ['password' as const] : []),
    ...(kind === 'edit' ? ['name' as const] : []),
  ];
  const ask = (problem: 'password' | 'attempts' | null): GuestOpening => ({ status: 'asks', questions, problem });
  // An empty password counts as missing, so the question is repeated without reaching the attempt
  // limit.
  if ((passwordHash && !password) || (kind === 'edit' && !name)) return ask(null);
  if (passwordHash) {
    try {
      const isRight = () => isPassword(password ?? '', passwordHash);
      // The key combines link and visitor, so wrong passwords for one link don't count against
      // another. A SignInError is shown as a problem with the attempts; other errors are passed
      // on.
      if (!(await attemptLimitOf(cloud)(`${linkId} ${visitor}`, isRight))) return ask('password');
    } catch (error) {
      if (error instanceof SignInError) return ask('attempts');
      throw error;
    }
  }
  const guest = { id: randomBytes(16).toString('base64url'), name, linkId, boardId };
  const maxGuests = kind === 'edit' ? Number(link.max_guests ?? MAX_PUBLIC_BOARD_LINK_GUESTS) : null;
  if (isFull({ ...guest, maxGuests }, countOthers)) return { status: 'closed', reason: 'full' };
  // The visitor gets the ticket itself and the database its hash, so the ticket can't be read back
  // from the table later.
  const issued = randomBytes(32).toString('base64url');
  await cloud.database.sql(
    `insert into api.board_link_guests (ticket_sha256, link_id, guest_id, name, password_hash, created_at)
     values ($1, $2, $3, $4, $5, $6)`,
    [sha256(issued), linkId, guest.id, name, passwordHash, new Date(cloud.now())],
  );
  return { ...opened, ticket: issued, guest: name === null ? null : { id: guest.id, name } };
}

async function findLink({ database }: Cloud, token: string): Promise<StoredLink | undefined> {
  const [link] = await database.sql<StoredLink>(
    `select l.*, internal.title_of_canvas(c.id) as title, b.deleted_at is not null or c.deleted_at is not null as is_deleted,
       internal.sharing_mode(b.id) as sharing_mode
     from api.board_links l join boards b on b.id = l.board_id join board_canvases c on c.id = l.canvas_id
     where l.token_sha256 = $1`,
    [sha256(token)],
  );
  return link;
}

/**
 * The first matching reason wins: a link that is both revoked and expired is reported as revoked.
 */
function closedReason(link: StoredLink | undefined, now: number) {
  if (!link) return 'missing';
  if (link.revoked_at) return 'revoked';
  // The owner may restore the board from the trash.
  if (link.is_deleted) return 'deleted';
  if (link.expires_at && link.expires_at.getTime() <= now) return 'expired';
  // Paused isn't final: the same link opens again once the mode is back to shared.
  return link.sharing_mode === 'shared' ? null : 'paused';
}

function isFull(
  { maxGuests, ...guest }: Pick<Guest, 'maxGuests' | 'linkId' | 'id' | 'boardId'>,
  countOthers: GuestLinkContext['countOthers'],
): boolean {
  // With a maximum of 10, a guest gets in beside 9 others and is turned away beside 10.
  return maxGuests !== null && countOthers(guest) >= maxGuests;
}
