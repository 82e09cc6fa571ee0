/** Validates the messages that users of a live review send to each other. */
import { z } from 'zod';
import type { LiveReviewParticipant } from '../../../../shared/channels/boardLiveReview.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { recordOf } from '../../../../shared/records/looseValues.ts';
import { uuid, wholeNumber } from '../../../../shared/records/shapes.ts';
import { idRule, rule } from '../sharing/shareRules.ts';

const MAX_COORDINATE = 10_000_000;
const MAX_REMOTE_PARTICIPANTS = 64;
const MAX_PRESENCE_METAS_SCANNED = 256;

const coordinate = rule(z.number().min(-MAX_COORDINATE).max(MAX_COORDINATE), 'board_live_review_coordinate_invalid');
const cursorMessage = z.object({
  sessionId: idRule('board_live_review_subscription_id_invalid'),
  sequence: rule(wholeNumber(1), 'board_live_review_sequence_invalid'),
  x: coordinate,
  y: coordinate,
  visible: z
    .unknown()
    .optional()
    .transform((visible) => visible !== false),
});

export type CursorMessage = z.output<typeof cursorMessage>;

/** Also used for messages of other users, which are ignored if this throws. */
export function readCursorMessage(value: unknown): CursorMessage {
  const message = cursorMessage.safeParse(recordOf(value));
  if (message.success) return message.data;
  throw codedError(message.error.issues[0]?.message ?? 'board_live_review_input_invalid');
}

/**
 * Returns the other users in the channel, sorted and at most 64. Only a limited number of entries is read, so that a
 * flood of them does no harm.
 */
export function participantsIn(presence: unknown, ownSessionId: string): LiveReviewParticipant[] {
  const found = new Set<string>();
  let scanned = 0;
  for (const entries of Object.values(recordOf(presence))) {
    if (++scanned > MAX_PRESENCE_METAS_SCANNED || found.size === MAX_REMOTE_PARTICIPANTS) break;
    for (const entry of Array.isArray(entries) ? entries : []) {
      if (++scanned > MAX_PRESENCE_METAS_SCANNED || found.size === MAX_REMOTE_PARTICIPANTS) break;
      const { sessionId } = recordOf(entry);
      const id = uuid.safeParse(typeof sessionId === 'string' ? sessionId.toLowerCase() : null).data;
      if (id && id !== ownSessionId) found.add(id);
    }
  }
  return [...found].sort().map((sessionId) => ({ sessionId }));
}
