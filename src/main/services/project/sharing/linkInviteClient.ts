/**
 * Invitations by link, which the API server stores. Refusals are returned as answers, because a rejected call would
 * lose the error code.
 */
import { z } from 'zod';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { uuid } from '../../../../shared/records/shapes.ts';
import { organizationId } from '../../../../shared/teams/teamValues.ts';
import { requestJson } from '../../ai/server/paidAiServerClient.ts';
import { createTeamRequests, refusalCodeOf, type TeamRequestOptions } from '../team/teamRequests.ts';

/**
 * Sends the five link invitation requests and returns plain answers with `success` and, on
 * refusal, an error code. Each operation first builds its request body from the page's input
 * through the shapes below, then posts it to its route. Bad input and failed requests take the
 * same path: both are thrown inside `operation` and turned into an answer there.
 */
export const ROUTES = Object.freeze({
  create: '/api/link-invites/create',
  list: '/api/link-invites/list',
  revoke: '/api/link-invites/revoke',
  inspect: '/api/link-invites/inspect',
  accept: '/api/link-invites/accept',
});

type Operation = keyof typeof ROUTES;
type Answer = LooseRecord & { success: boolean };

const REQUEST_FAILED = 'link_invite_request_failed';

const target = z.union([
  z.object({ targetKind: z.literal('board'), boardId: z.string().min(1).max(200) }),
  z.object({ targetKind: z.literal('team'), organizationId }),
]);
const email = z
  .string()
  .trim()
  .toLowerCase()
  .min(3)
  .max(254)
  .regex(/^[^@\s]+@[^@\s]+\.[^@\s]+$/);
const token = z.string().regex(/^[\w-]{43}$/);

export function createLinkInviteClient(options: TeamRequestOptions) {
  const requests = createTeamRequests('link_invite', options);

  const operation =
    (name: Operation, bodyOf: (input: LooseRecord) => object) =>
    async (input: LooseRecord): Promise<Answer> => {
      try {
        // The body is built inside the `try`, before `send` is called, so invalid input yields an
        // error answer without any request.
        const answer = recordOf(await requests.send(input, ROUTES[name], { method: 'POST', body: bodyOf(input) }));
        // Anything but exactly `true` counts as a failure, including an answer that has no
        // `success` field.
        if (answer.success !== true) throw codedError(REQUEST_FAILED);
        return { ...answer, success: true };
      } catch (error) {
        return { success: false, error: refusalCodeOf(error, REQUEST_FAILED) };
      }
    };

  return Object.freeze({
    create: operation('create', (input) => {
      const wanted = readTarget(input);
      // For boards, the server determines the role.
      const role = wanted.targetKind === 'team' ? { role: input.role === 'admin' ? 'admin' : 'editor' } : {};
      return { ...wanted, email: read(email, input.email, 'link_invite_email_invalid'), ...role };
    }),
    list: operation('list', readTarget),
    revoke: operation('revoke', ({ inviteId }) => ({ inviteId: read(uuid, inviteId, 'link_invite_input_invalid') })),
    inspect: operation('inspect', readToken),
    accept: operation('accept', readToken),
  });
}

export const linkInviteClient = createLinkInviteClient({ requestJson });

/**
 * Returns the parsed value, not the original. For the object shapes this drops unlisted fields, so
 * `expectedUserId` does not end up in the body.
 */
function read<Value>(shape: z.ZodType<Value>, value: unknown, code: string): Value {
  const { data, success } = shape.safeParse(value);
  if (!success) throw codedError(code);
  return data;
}

function readTarget(input: LooseRecord) {
  return read(target, input, 'link_invite_input_invalid');
}

function readToken(input: LooseRecord): { token: string } {
  // A malformed token gets the code for an unknown invitation, not the one for bad input.
  return { token: read(token, input.token, 'link_invite_not_found') };
}
