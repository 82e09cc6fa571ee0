/**
 * Writes the row of a team's job on this computer before the submit, so that every team job on the server has a local
 * row.
 */
import type { JobLifecycle } from '../jobs/jobLifecycle.ts';
import type { JobPayload } from './jobSubmit.ts';

type Rows = Pick<JobLifecycle, 'upsertLocalJobCache'>;
type TeamJobType = 'team_text_to_image' | 'team_img_edit';

export function openTeamJobRow(rows: Rows, payload: JobPayload, type: TeamJobType): boolean {
  return write(rows, payload, type, { status: 'pending', ack: false });
}

/** Closes the row of a job that the server definitely does not have, because nothing else would ever finish it. */
export function closeTeamJobRow(rows: Rows, payload: JobPayload, type: TeamJobType, error: string): void {
  write(rows, payload, type, { status: 'failed', error, ack: true });
}

function write(rows: Rows, payload: JobPayload, type: TeamJobType, state: object): boolean {
  const { jobId: id = '', boardId, tempTaskId, ownerUserId: userId } = payload;
  return rows.upsertLocalJobCache({ id, type, userId, boardId, tempTaskId, ...state }, `${type} submit`).ok;
}
