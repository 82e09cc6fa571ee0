/** Users outside a team who may edit one of its board rows. */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { plainText, uuid } from '../../../../shared/records/shapes.ts';
import { emailAddress } from '../../../../shared/teams/teamValues.ts';
import { createTeamRequests, type TeamRequestOptions } from './teamRequests.ts';

const EXTERNAL_EDITORS = '/api/team/external-editors';

export const ROUTES = Object.freeze({
  listInbox: `${EXTERNAL_EDITORS}/inbox`,
  listBoardAccess: `${EXTERNAL_EDITORS}/board-access`,
  invite: `${EXTERNAL_EDITORS}/invite`,
  respond: `${EXTERNAL_EDITORS}/respond`,
  revoke: `${EXTERNAL_EDITORS}/revoke`,
});

const ofBoard = z.object({ boardId: plainText.max(200) });
/**
 * Callers that may repeat a request pass their own id, because the server carries out requests with the same id only
 * once.
 */
const requestId = uuid.nullish().transform((id) => id ?? randomUUID());
const ofAccess = z.object({ accessId: uuid, requestId });

export function createTeamExternalEditorClient(options: TeamRequestOptions = {}) {
  const requests = createTeamRequests('team_external_editor', options);

  const post = (route: string, shape: z.ZodType<object>) => async (input: LooseRecord) =>
    requests.send(input, route, { method: 'POST', body: requests.read(shape, input) });

  return Object.freeze({
    listInbox: (input: LooseRecord) => requests.send(input, ROUTES.listInbox),
    async listBoardAccess(input: LooseRecord): Promise<unknown> {
      const { boardId } = requests.read(ofBoard, input);
      return requests.send(input, `${ROUTES.listBoardAccess}?boardId=${encodeURIComponent(boardId)}`);
    },
    invite: post(ROUTES.invite, ofBoard.extend({ email: emailAddress, requestId })),
    // Every value except `true` counts as a refusal, so that an invalid one never grants access.
    respond: post(
      ROUTES.respond,
      ofAccess.extend({
        accept: z
          .unknown()
          .optional()
          .transform((accept) => accept === true),
      }),
    ),
    revoke: post(ROUTES.revoke, ofAccess),
  });
}

export const teamExternalEditorClient = createTeamExternalEditorClient();
