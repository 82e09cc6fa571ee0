/** Stores the user's progress in the help guide. The page defines the content; it is stored unchanged. */
import type { HelpGuideAnswer, HelpGuideCalls } from '../../../shared/channels/helpGuide.ts';
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { type AccountSessions, createAccountGuard, runWhileCurrent } from '../../supabase/auth/accountGuard.ts';
import { type RequestJson, type RequestJsonOptions, requestJson as sendJson } from '../ai/server/paidAiServerClient.ts';

/**
 * Both parts can be replaced. Without `requestJson` the paid AI server client sends the request.
 */
export interface HelpGuideOptions {
  accountProvider?: AccountSessions;
  requestJson?: RequestJson;
}

const HELP_GUIDE_ROUTE = '/api/account/help-guide';
const ACCOUNT_CHANGED: HelpGuideAnswer = { success: false, error: 'project_write_account_changed' };

export function register(channels: AppChannels, options?: HelpGuideOptions): void {
  const { get, save } = createHelpGuideHandlers(options);
  channels.handle(IPC_CHANNELS.HELP_GUIDE.GET, get);
  channels.handle(IPC_CHANNELS.HELP_GUIDE.SAVE, save);
}

export function createHelpGuideHandlers({ accountProvider: sessions, requestJson = sendJson }: HelpGuideOptions = {}) {
  // Captures the account once, before sending, and uses that scope for the comparison, the request
  // and the answer. Failures become an answer with `success: false`, so the page gets no rejection
  // from the exchange.
  async function request(
    userId: string | undefined,
    exchange: Pick<RequestJsonOptions, 'method' | 'body'>,
  ): Promise<HelpGuideAnswer> {
    const { scope, isCurrent } = createAccountGuard({ sessions });
    if (!scope.userId) return { success: false, error: 'help_guide_auth_required' };
    // An undefined `userId` passes and means the account that is signed in. Only `get` can arrive
    // here without one.
    if (userId !== undefined && userId !== scope.userId) return ACCOUNT_CHANGED;
    const signedInUserId = scope.userId;
    const send = async (): Promise<HelpGuideAnswer> => {
      const answer = await requestJson(HELP_GUIDE_ROUTE, { ...exchange, expectedAccountScope: scope });
      // A missing answer or a missing `helpGuide` becomes null, so the page can tell "nothing
      // stored" from a failure.
      const { helpGuide = null } = (answer ?? {}) as { helpGuide?: unknown };
      return { success: true, userId: signedInUserId, helpGuide };
    };
    try {
      return await runWhileCurrent(isCurrent, send, () => ACCOUNT_CHANGED);
    } catch (error) {
      // With `||`, an empty code or message also falls through to the next choice.
      return { success: false, error: codeOf(error) || messageOf(error) || 'help_guide_request_failed' };
    }
  }

  return Object.freeze({
    get: (payload: HelpGuideCalls['help-guide:get']['argument']) => request(payload?.userId, {}),

    async save(payload: HelpGuideCalls['help-guide:save']['argument']): Promise<HelpGuideAnswer> {
      // Saving needs a named account. Without this check, an undefined id would skip the
      // comparison in `request`, and the progress would be written to whichever account is signed
      // in.
      if (typeof payload?.userId !== 'string') return ACCOUNT_CHANGED;
      return request(payload.userId, { method: 'POST', body: { helpGuide: payload.helpGuide } });
    },
  });
}
