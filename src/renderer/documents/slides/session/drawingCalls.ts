/** Sends requests about slides to the main process. If a request is refused, an error with its code is thrown. */

import type { DrawingDocumentCalls, DrawingDocumentReply } from '../../../../shared/channels/drawingDocument.ts';
import type { Calls } from '../../../../shared/channels/index.ts';
import type { DrawingSpace } from '../../../../shared/drawing/drawingDocument.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';
import { currentExpectedUserId, invokeMain } from '../../../bridge/index.ts';

type Channel = keyof DrawingDocumentCalls & keyof Calls;
type Granted<Name extends Channel> = Exclude<DrawingDocumentCalls[Name]['answer'], { ok: false }>;

/**
 * Slides in a project of a team belong to the team, all others to the account. Don't look for the project in the list: it is
 * missing there while a window is offline, or after the project was deleted.
 */
export function drawingSpaceOf(boardId: ProjectId): DrawingSpace {
  return namesTeamBoard(boardId) ? { kind: 'team', boardId } : { kind: 'personal' };
}

export async function callDrawings<Name extends Channel>(
  channel: Name,
  request: DrawingDocumentCalls[Name]['argument'],
): Promise<Granted<Name>> {
  const fenced = { expectedAccountUserId: currentExpectedUserId(), ...request };
  const answer = (await invokeMain(channel, fenced as never)) as DrawingDocumentReply<object>;
  if (!answer.ok) throw codedError(answer.error);
  return answer as Granted<Name>;
}
