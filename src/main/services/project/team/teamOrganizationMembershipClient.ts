/**
 * The members of a team. Inputs are validated here and converted to the server's format; its answers are returned
 * unchanged.
 */
import { z } from 'zod';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { uuid } from '../../../../shared/records/shapes.ts';
import {
  assignableTeamRole,
  emailAddress,
  organizationId,
  organizationName,
  peopleQuery,
} from '../../../../shared/teams/teamValues.ts';
import { createTeamRequests, type TeamRequestOptions } from './teamRequests.ts';

const ORGANIZATIONS = '/api/team/organizations';
const MEMBERSHIP = `${ORGANIZATIONS}/membership`;

export const ROUTES = Object.freeze({
  create: ORGANIZATIONS,
  read: MEMBERSHIP,
  search: `${MEMBERSHIP}/search`,
  invite: `${MEMBERSHIP}/invite`,
  accept: `${MEMBERSHIP}/accept`,
  updateName: `${MEMBERSHIP}/name`,
  changeRole: `${MEMBERSHIP}/role`,
  revoke: `${MEMBERSHIP}/revoke`,
  requestOwnerTransfer: `${MEMBERSHIP}/owner-transfer/request`,
  cancelOwnerTransfer: `${MEMBERSHIP}/owner-transfer/cancel`,
  acceptOwnerTransfer: `${MEMBERSHIP}/owner-transfer/accept`,
});

/**
 * Zod drops keys that an object shape does not name. The expected account scope in the input
 * therefore never becomes part of the request body.
 */
const inTeam = z.object({ organizationId });
const usagePage = z.object({ usageOrganizationId: organizationId, usageBeforeId: uuid });
/**
 * Exactly one of address and user id must be given. With only an address the comparison is true
 * !== false, which passes. With both it is true !== true, and with neither false !== false, so
 * both cases are refused.
 */
const invitation = inTeam
  .extend({ email: emailAddress.optional(), targetUserId: uuid.optional(), role: assignableTeamRole })
  .refine(({ email, targetUserId }) => (email === undefined) !== (targetUserId === undefined));

export function createTeamOrganizationMembershipClient(options: TeamRequestOptions = {}) {
  // The name is the prefix of this client's error codes, as in
  // `team_organization_membership_input_invalid`.
  const requests = createTeamRequests('team_organization_membership', options);

  // Builds a method from a route and a shape. The body is read while the arguments of `send` are
  // evaluated, so an invalid input is refused before `send` begins. Because the method is async,
  // that refusal is a rejected promise and not a synchronous throw.
  const post = (route: string, shape: z.ZodType<object>) => async (input: LooseRecord) =>
    requests.send(input, route, { method: 'POST', body: requests.read(shape, input) });

  return Object.freeze({
    create: post(ROUTES.create, z.object({ requestId: uuid, name: organizationName })),
    async read(input: LooseRecord): Promise<unknown> {
      // One of the two usage fields is enough to ask for a page, and the shape then requires both.
      // Half a question is refused this way and is not mistaken for a plain read.
      const isPage = input.usageOrganizationId !== undefined || input.usageBeforeId !== undefined;
      // The parameters follow the order of the shape, not that of the input, so
      // `usageOrganizationId` comes first in the address.
      const query = isPage ? `?${new URLSearchParams(requests.read(usagePage, input))}` : '';
      return requests.send(input, ROUTES.read + query);
    },
    search: post(ROUTES.search, inTeam.extend({ query: peopleQuery })),
    invite: post(ROUTES.invite, invitation),
    accept: post(ROUTES.accept, inTeam),
    updateName: post(ROUTES.updateName, inTeam.extend({ name: organizationName })),
    changeRole: post(ROUTES.changeRole, inTeam.extend({ targetUserId: uuid, role: assignableTeamRole })),
    revoke: post(ROUTES.revoke, inTeam.extend({ targetUserId: uuid })),
    requestOwnerTransfer: post(ROUTES.requestOwnerTransfer, inTeam.extend({ requestId: uuid, targetUserId: uuid })),
    cancelOwnerTransfer: post(ROUTES.cancelOwnerTransfer, inTeam.extend({ requestId: uuid })),
    acceptOwnerTransfer: post(ROUTES.acceptOwnerTransfer, inTeam.extend({ requestId: uuid })),
  });
}

/**
 * Built with the default options and shared by all channels that load this module. Tests create
 * clients of their own with a fake request function and session.
 */
export const teamOrganizationMembershipClient = createTeamOrganizationMembershipClient();
