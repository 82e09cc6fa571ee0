/**
 * Shared parts of all team commands: the account that sends them, and request ids that are reused after a lost answer.
 */
import { captureAccountScope } from '../../bridge/index.ts';
import { requireUserId } from '../actions/actionParts.ts';

export function accountOfCommand() {
  return { expectedUserId: requireUserId(), expectedAccountScope: captureAccountScope() };
}

/**
 * The server runs a command once for each request id. After a lost answer, the same command is sent again with the same
 * id. Otherwise, a retry could create a second team.
 */
export function createRequestIds(createId: () => string = () => crypto.randomUUID()) {
  const unanswered = new Map<string, string>();
  return async function send<Answer>(
    command: readonly unknown[],
    ask: (requestId: string) => Promise<Answer>,
  ): Promise<Answer> {
    const key = JSON.stringify(command);
    const requestId = unanswered.get(key) ?? createId();
    unanswered.set(key, requestId);
    const answer = await ask(requestId);
    unanswered.delete(key);
    return answer;
  };
}
