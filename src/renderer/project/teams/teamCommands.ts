/** What every command of a team needs: the account that sends it, and an id that is repeated after a lost answer. */
import { captureAccountScope } from '../../bridge/index.ts';
import { requireUserId } from '../actions/actionParts.ts';

export function accountOfCommand() {
  return { expectedUserId: requireUserId(), expectedAccountScope: captureAccountScope() };
}

/**
 * The server runs a command once for each request id. After a lost answer nobody knows whether it ran, so the same
 * command is sent again with the same id. Without this, a second try could create a second team.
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
