import { pause } from '../../../shared/async/pause.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';
import { commonFailureOf } from '../../platform/errors/commonFailures.ts';

interface CopyOutcome<Answer> {
  answer: Answer;
  /** True if an earlier attempt has made the copy. It may lack the latest edits. */
  isEarlier: boolean;
}

const RETRY_AFTER_MS = [1_000, 4_000];
/** The ids of all copies that were requested so far. */
const requested = new Set<string>();

/**
 * Repeats the request if its answer may have been lost. The server makes only one copy for each id. Otherwise, users would
 * read that the copy has failed, and choosing the command again would make a second one.
 */
export async function requestCopy<Answer>(id: string, ask: () => Promise<Answer>): Promise<CopyOutcome<Answer>> {
  const isRepeated = requested.has(id);
  requested.add(id);
  let answer = await ask();
  for (const delay of RETRY_AFTER_MS) {
    if (!isLost(answer)) break;
    await pause(delay);
    answer = await ask();
  }
  return { answer, isEarlier: isRepeated && recordOf(answer).replay === true };
}

function isLost(answer: unknown): boolean {
  const { success, error, code } = recordOf(answer);
  return success !== true && ['offline', 'serverBusy'].includes(commonFailureOf({ code, message: error }) ?? '');
}
