/** Validates the API server's answers about guest links, and defines the values that requests and answers share. */
import { z } from 'zod';
import {
  MAX_PUBLIC_BOARD_LINK_GUESTS,
  MAX_PUBLIC_BOARD_LINK_LABEL,
  type PublicBoardLinkBoardEntry,
  type PublicBoardLinkKind,
  type PublicBoardLinkState,
} from '../../../../shared/channels/publicBoardLink.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { anyCaseUuid, anyValue, readableTime, wholeNumber } from '../../../../shared/records/shapes.ts';
import { canSendTokenTo, hasLogin } from '../collaboration/endpoint/serverAddress.ts';

/**
 * Describes the accepted shape of the server's answers about guest links and reduces them to the
 * fields that windows use. Small shapes for ids, addresses and a single link are combined into
 * four answers: state, list, switch and link. Over-long texts and some lists are cut, and a few
 * optional values fall back to defaults, but a wrong address or id makes the whole answer fail.
 * The id, kind and guest shapes are exported so that requests can follow the same rules.
 */
export const INPUT_INVALID = 'public_board_link_input_invalid';
export const REQUEST_FAILED = 'public_board_link_request_failed';

const MAX_CANVASES = 100;
const MAX_LINKS = 50;
const MAX_BOARDS = 500;
const MAX_NAME = 200;

export const boardId = z.string().min(1).max(200);
export const canvasId = z.string().regex(/^[\w-]{8,80}$/);
/**
 * Uses the UUID shape only as a test, so the id stays spelled exactly as it was received.
 */
export const linkId = z.string().refine((id) => anyCaseUuid.safeParse(id).success);
export const kind = z.enum(['view', 'edit']);
export const maxGuests = wholeNumber(1, MAX_PUBLIC_BOARD_LINK_GUESTS);

/** Requires HTTPS, except for an address on this computer. */
function addressOf(wanted: PublicBoardLinkKind) {
  const path = wanted === 'view' ? /^\/v\/[\w-]{43}$/ : /^\/g\/[\w-]{43}$/;
  return z.string().transform((text, context) => {
    const url = URL.parse(text);
    // The search for `?` and `#` is made in the original text, because a parsed address with a
    // bare `?` at its end reports an empty query and would pass.
    if (url && canSendTokenTo(text) && !hasLogin(url) && !/[?#]/.test(text) && path.test(url.pathname)) return url.href;
    context.addIssue({ code: 'custom', message: REQUEST_FAILED });
    return z.NEVER;
  });
}

const cutTo = (length: number) => z.string().transform((text) => text.slice(0, length));

const link = z
  .object({
    id: linkId,
    kind,
    label: cutTo(MAX_PUBLIC_BOARD_LINK_LABEL),
    url: z.string(),
    expiresAt: readableTime,
    expired: z.boolean(),
    maxGuests: maxGuests.nullable().catch(null),
    passwordSet: z.boolean(),
    createdAt: z.string(),
  })
  .transform((found, context) => {
    // The address can be checked only once the kind is known: a `view` link must have a `/v/` path
    // and an `edit` link a `/g/` path.
    const url = addressOf(found.kind).safeParse(found.url);
    if (!url.success) {
      context.addIssue({ code: 'custom', message: REQUEST_FAILED });
      return z.NEVER;
    }
    // A guest limit applies to edit links only; one sent with a view link is replaced by null.
    return { ...found, url: url.data, maxGuests: found.kind === 'edit' ? found.maxGuests : null };
  });

/**
 * When the link is off, whatever address the server sent is discarded and becomes null.
 */
const singleSwitch = z.union([
  z.object({ enabled: z.literal(false), url: anyValue.transform(() => null) }),
  z.object({ enabled: z.literal(true), url: addressOf('view') }),
]);

/** Invalid ids in answers have their own error code. */
const answeredId = (shape: z.ZodType<string>) =>
  anyValue.transform((id) => {
    const { data, success } = shape.safeParse(id);
    // A coded error thrown here is not collected as a validation issue but leaves `safeParse` as
    // an exception, so code that uses these answers has to catch it.
    if (!success) throw codedError(INPUT_INVALID);
    return data;
  });

const editRight = z
  .object({ allowed: anyValue, reason: anyValue })
  .catch({ allowed: null, reason: null })
  .transform(({ allowed, reason }): PublicBoardLinkState['edit'] => {
    // Only exactly `true` allows editing. A missing or malformed object, or an unknown reason,
    // ends as `disabled`; `sharing_required` is the one reason passed on.
    if (allowed === true) return { allowed, reason: null };
    return { allowed: false, reason: reason === 'sharing_required' ? reason : 'disabled' };
  });

/**
 * A `links` value that is no array counts as empty, but one invalid link among the first 50 fails
 * the whole answer. More than 100 canvases are refused, not cut.
 */
export const stateAnswer = z.object({
  success: z.literal(true),
  scope: z.enum(['team', 'personal']).catch('personal'),
  edit: editRight,
  canvases: z
    .array(
      z
        .object({
          canvasId: answeredId(canvasId),
          name: cutTo(MAX_NAME),
          links: z
            .array(z.unknown())
            .catch([])
            .transform((links) => links.slice(0, MAX_LINKS))
            .pipe(z.array(link)),
        })
        .and(singleSwitch)
        .transform(({ canvasId, name, enabled, url, links }) => ({ canvasId, name, enabled, url, links })),
    )
    .min(1)
    .max(MAX_CANVASES),
});

/**
 * Larger counts are lowered to the number of links that a state answer can hold: 73 becomes 50.
 */
const count = wholeNumber(0).transform((number) => Math.min(number, MAX_LINKS));
/**
 * The list is cut before its entries are checked, so a bad entry after the first 500 does no harm.
 */
export const listAnswer = z.object({
  success: z.literal(true),
  boards: z
    .array(z.unknown())
    .transform((boards) => boards.slice(0, MAX_BOARDS))
    .pipe(
      z.array(
        z.object({
          boardId: answeredId(boardId),
          canvasId: answeredId(canvasId),
          name: cutTo(MAX_NAME),
          viewLinks: count,
          editLinks: count,
        }) satisfies z.ZodType<PublicBoardLinkBoardEntry>,
      ),
    ),
});

export const switchAnswer = z.object({ success: z.literal(true) }).and(singleSwitch);
export const linkAnswer = z.object({ success: z.literal(true), link });
