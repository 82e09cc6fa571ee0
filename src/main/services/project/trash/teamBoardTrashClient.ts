/**
 * The trash for boards of a team organization. Nothing is stored locally, and refusals are returned to the page
 * unchanged.
 */

import type {
  EmptyReceipt,
  RestoreReceipt,
  TrashContext,
  TrashList,
  TrashReceipt,
  TrashSuccess,
} from '../../../../shared/channels/personalBoardTrash.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { isOrganizationId } from '../../../../shared/teams/teamValues.ts';
import { createTrashRequests, type TrashOptions } from './trashRequests.ts';

/**
 * The single-step methods return the server's answer as it is, including a refusal. Emptying
 * throws a coded error instead, unless an earlier batch was already deleted. All methods are
 * async, so an error thrown while binding the account reaches the caller as a rejected promise.
 */
export function createTeamBoardTrashClient(options: TrashOptions = {}) {
  const requests = createTrashRequests(
    { route: '/api/team/boards/trash', area: 'team_board_trash', boardId: /^teamboard_[A-Za-z0-9_-]{1,140}$/ },
    options,
  );
  // The value is escaped, so that an id such as `a/b` is sent as `a%2Fb` and can't alter the path.
  const query = (name: string, value: unknown) => `?${name}=${encodeURIComponent(String(value))}`;
  // Picks just these two fields, so that the account scope and other input of the page stay out of
  // the body.
  const stepOf = ({ boardId, expectedLifecycleVersion }: LooseRecord) => ({ boardId, expectedLifecycleVersion });

  return Object.freeze({
    list: async (input: LooseRecord) =>
      requests.bind(input).get<TrashList>(query('organizationId', input.organizationId)),
    context: async (input: LooseRecord) =>
      requests.bind(input).get<TrashContext>(`/context${query('boardId', input.boardId)}`),
    trash: async (input: LooseRecord) => requests.bind(input).post<TrashReceipt>('', stepOf(input)),
    restore: async (input: LooseRecord) => requests.bind(input).post<RestoreReceipt>('/restore', stepOf(input)),
    async empty(input: LooseRecord): Promise<TrashSuccess<EmptyReceipt>> {
      // Items, organization and account are checked in this order, and nothing is sent until all
      // three have passed.
      const items = requests.requireItems(input.items);
      const { organizationId } = input;
      if (!isOrganizationId(organizationId)) throw requests.refusal('input_invalid');
      const account = requests.bind(input);
      return { success: true, receipt: await requests.empty({ items, account, named: { organizationId } }) };
    },
  });
}

export const teamBoardTrashClient = createTeamBoardTrashClient();
