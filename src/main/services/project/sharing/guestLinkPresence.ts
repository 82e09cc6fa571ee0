/** Returns which guests are currently on a board, with the link that they used. */
import { z } from 'zod';
import { MAX_GUEST_NAME_LENGTH } from '../../../../shared/board/collaboration/presence/participants.ts';
import {
  type GuestLinkPresence,
  type GuestPresenceFailure,
  MAX_PUBLIC_BOARD_LINK_GUESTS,
} from '../../../../shared/channels/publicBoardLink.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { uuid, wholeNumber } from '../../../../shared/records/shapes.ts';
import type { RequestDependencies } from './collaborationRequests.ts';
import { readPresence } from './presenceReads.ts';
import { trimmedText } from './shareRules.ts';

const PRESENCE_ROUTE = '/api/collaboration/guest-presence';
const MAX_LINKS = 200;

/**
 * Counts code points instead of UTF-16 units, so a simple emoji counts as one character and not
 * two.
 */
const name = z.string().refine((text) => [...text].length <= MAX_GUEST_NAME_LENGTH);
/**
 * A listed link has at least one guest.
 */
const onLink = z.object({
  linkId: uuid,
  count: wholeNumber(1, MAX_PUBLIC_BOARD_LINK_GUESTS),
  names: z.array(name).max(MAX_PUBLIC_BOARD_LINK_GUESTS),
});
/**
 * When presence is unknown, the links are replaced by an empty list, so nobody can mistake
 * leftover entries for guests who are present. When it is known, each link may occur once, and a
 * repeated linkId makes the answer invalid.
 */
const answer = z.union([
  z.object({
    presenceKnown: z.literal(false),
    links: z
      .array(z.unknown())
      .max(MAX_LINKS)
      .transform(() => []),
  }),
  z.object({
    presenceKnown: z.literal(true),
    links: z
      .array(onLink)
      .max(MAX_LINKS)
      .refine((links) => new Set(links.map(({ linkId }) => linkId)).size === links.length),
  }),
]);

export async function readGuestLinkPresence(
  { boardId, expectedUserId }: LooseRecord,
  surroundings?: RequestDependencies,
): Promise<GuestLinkPresence | GuestPresenceFailure> {
  // A failed parse has no data, so an invalid board id ends here, before any request.
  const { data: asked } = trimmedText(200).safeParse(boardId);
  if (!asked) return failure('request_invalid');
  const body = { boardId: asked };
  const read = await readPresence({ path: PRESENCE_ROUTE, expectedUserId, body, answer }, surroundings);
  // A read without a failure but also without data is reported as an invalid receipt.
  if ('failure' in read || !read.data) return failure('failure' in read ? read.failure : 'receipt_invalid');
  return { success: true, ...read.data };
}

/**
 * Puts the reason into the error code: 'request_invalid' becomes 'guest_presence_request_invalid'.
 */
function failure(reason: string): GuestPresenceFailure {
  return { success: false, source: 'guest-link-presence', error: `guest_presence_${reason}` };
}
