/**
 * Guest links, which open one board to users without an account. The API server stores them. Their URLs are never
 * logged.
 */
import { z } from 'zod';
import {
  MAX_PUBLIC_BOARD_LINK_LABEL,
  PUBLIC_BOARD_LINK_DAYS,
  PUBLIC_BOARD_LINK_PASSWORD,
  type PublicBoardLinkFailure,
} from '../../../../shared/channels/publicBoardLink.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { createRequestKeys } from '../../../utils/requestKeys.ts';
import { requestJson } from '../../ai/server/paidAiServerClient.ts';
import { createTeamRequests, refusalCodeOf, type TeamRequestOptions } from '../team/teamRequests.ts';
import {
  boardId,
  canvasId,
  INPUT_INVALID,
  kind,
  linkAnswer,
  linkId,
  listAnswer,
  maxGuests,
  REQUEST_FAILED,
  stateAnswer,
  switchAnswer,
} from './publicBoardLinkAnswers.ts';

/**
 * The keys are also the operation names that the client accepts, so an operation without a route
 * does not compile.
 */
export const ROUTES = Object.freeze({
  state: '/api/public-board-links/state',
  list: '/api/public-board-links/list',
  enable: '/api/public-board-links/enable',
  disable: '/api/public-board-links/disable',
  create: '/api/public-board-links/create',
  update: '/api/public-board-links/update',
  revoke: '/api/public-board-links/revoke',
});

const PASSWORD_INVALID = 'public_board_link_password_invalid';

const days = z.literal(PUBLIC_BOARD_LINK_DAYS);
const password = z.string().min(PUBLIC_BOARD_LINK_PASSWORD.min).max(PUBLIC_BOARD_LINK_PASSWORD.max);
/**
 * Spreading the text counts code points, so an emoji stored as two UTF-16 units counts once.
 * Trimming comes first: 40 characters with a space at each end pass, 41 fail.
 */
const label = z
  .string()
  .trim()
  .refine((text) => [...text].length <= MAX_PUBLIC_BOARD_LINK_LABEL);

export function createPublicBoardLinkClient(options: TeamRequestOptions) {
  const requests = createTeamRequests('public_board_link', options);
  const withRequestKey = createRequestKeys();

  /** Refusals are returned as answers, because a rejected call would lose the error code. */
  const operation =
    <Result extends { success: true }>(
      name: keyof typeof ROUTES,
      bodyOf: (input: LooseRecord) => object,
      answer: z.ZodType<Result>,
    ) =>
    async (input: LooseRecord): Promise<Result | PublicBoardLinkFailure> => {
      try {
        // The body is passed as a function, so it is built inside the send, after the account
        // check. Invalid fields then throw within this try block and come back as a refusal, and a
        // changed account is reported ahead of a bad field.
        const options = { method: 'POST', body: () => bodyOf(input) };
        const send = (key?: string) =>
          requests.send(input, ROUTES[name], key ? { ...options, headers: { 'idempotency-key': key } } : options);
        // A create that is sent twice could leave two links, so it alone gets an idempotency key.
        // The other operations name an existing board, canvas or link. An answer that does not fit
        // its schema, such as one with success false, becomes REQUEST_FAILED.
        return read(answer, await (name === 'create' ? withRequestKey(input, send) : send()), REQUEST_FAILED);
      } catch (error) {
        return { success: false, error: refusalCodeOf(error, REQUEST_FAILED) };
      }
    };

  return Object.freeze({
    state: operation('state', ({ boardId: id }) => ({ boardId: read(boardId, id) }), stateAnswer),
    list: operation('list', () => ({}), listAnswer),
    enable: operation('enable', placeOf, switchAnswer),
    disable: operation('disable', placeOf, switchAnswer),
    create: operation('create', newLinkOf, linkAnswer),
    update: operation('update', changesOf, linkAnswer),
    revoke: operation('revoke', idsOf, z.object({ success: z.literal(true) })),
  });
}

export const publicBoardLinkClient = createPublicBoardLinkClient({ requestJson });

/**
 * Returns the parsed value, not the one passed in, so a trimmed label is what gets sent. The
 * default code suits input; callers pass their own code for passwords and server answers.
 */
function read<Value>(shape: z.ZodType<Value>, value: unknown, code = INPUT_INVALID): Value {
  const { data, success } = shape.safeParse(value);
  if (!success) throw codedError(code);
  return data;
}

function placeOf(input: LooseRecord) {
  return { boardId: read(boardId, input.boardId), canvasId: read(canvasId, input.canvasId) };
}

function idsOf(input: LooseRecord) {
  return { boardId: read(boardId, input.boardId), linkId: read(linkId, input.linkId) };
}

/**
 * Optional fields are left out of the body when they are not given, and null counts as not given.
 * A label of ' ' trims to an empty string and is dropped, and an empty password means no password.
 */
function newLinkOf(input: LooseRecord) {
  const place = placeOf(input);
  const wanted = read(kind, input.kind);
  const name = read(label, input.label ?? '');
  const limit = input.maxGuests ?? undefined;
  // Only edit links can have a guest limit. A view link with a limit of 5 is refused here, before
  // the number itself is checked.
  if (wanted === 'view' && limit !== undefined) throw codedError(INPUT_INVALID);
  return {
    ...place,
    kind: wanted,
    ...(name && { label: name }),
    ...(input.days != null && { days: read(days, input.days) }),
    ...(limit !== undefined && { maxGuests: read(maxGuests, limit) }),
    ...(input.password != null &&
      input.password !== '' && { password: read(password, input.password, PASSWORD_INVALID) }),
  };
}

/**
 * Here undefined means "leave as it is", so other values are validated and sent. This differs from
 * create: an empty label is sent as a change, a null password passes, and an empty password fails
 * with PASSWORD_INVALID.
 */
function changesOf(input: LooseRecord) {
  const ids = idsOf(input);
  const changes = {
    ...(input.label !== undefined && { label: read(label, input.label) }),
    ...(input.extendDays !== undefined && { extendDays: read(days, input.extendDays) }),
    ...(input.maxGuests !== undefined && { maxGuests: read(maxGuests, input.maxGuests) }),
    ...(input.password !== undefined && { password: read(password.nullable(), input.password, PASSWORD_INVALID) }),
  };
  // Without this check, a request that names a link but changes nothing would reach the server.
  if (!Object.keys(changes).length) throw codedError(INPUT_INVALID);
  return { ...ids, ...changes };
}
