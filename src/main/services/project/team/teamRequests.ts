/** Sends requests to the API server's team routes, each for the account that the page names. */
import { z } from 'zod';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { uuid } from '../../../../shared/records/shapes.ts';
import { type AccountSessions, createAccountGuard } from '../../../supabase/auth/accountGuard.ts';
import { failureCodeOf } from '../../../utils/http.ts';
import { type RequestJson, type RequestJsonOptions, requestJson } from '../../ai/server/paidAiServerClient.ts';

export interface TeamRequestOptions {
  requestJson?: RequestJson;
  sessions?: AccountSessions;
}

/** The page has its own count of account changes, so only the user id is compared. */
const pageScope = z.strictObject({ userId: uuid, generation: z.int() });

/** `area` is the prefix of all error codes. */
export function createTeamRequests(area: string, { requestJson: request = requestJson, sessions }: TeamRequestOptions) {
  if (typeof request !== 'function') throw codedError(`${area}_transport_unavailable`);
  const accountChanged = () => codedError(`${area}_account_changed`);

  return {
    /** Validates the input first, so that invalid input always gets the same error code. */
    read<Input>(shape: z.ZodType<Input>, input: LooseRecord): Input {
      const { data, success } = shape.safeParse(input);
      if (!success) throw codedError(`${area}_input_invalid`);
      return data;
    },
    /** Returns the answer unchanged, because refusals are answers too. */
    async send(
      { expectedAccountScope }: LooseRecord,
      route: string,
      {
        body,
        ...options
      }: Pick<RequestJsonOptions, 'method' | 'timeoutMs' | 'headers'> & {
        /**
         * A function is called after checking the account, so that an error about the account is reported before one
         * about the body.
         */
        body?: object | (() => object);
      } = {},
    ): Promise<unknown> {
      const { data: scope } = pageScope.safeParse(expectedAccountScope);
      if (!scope) throw accountChanged();
      const account = createAccountGuard({
        expectedUserId: scope.userId,
        accountChanged,
        ...(sessions && { sessions }),
      });
      return account.run(() => {
        const sent = typeof body === 'function' ? body() : body;
        return request(route, { ...options, ...(sent && { body: sent }), expectedAccountScope: account.scope });
      });
    },
  };
}

/** Returns the code for an answer to a page. Errors that the page doesn't know get the code `otherwise`. */
export function refusalCodeOf(error: unknown, otherwise: string): string {
  const code = failureCodeOf(error, otherwise);
  return /^[a-z0-9_]{1,80}$/.test(code) ? code : otherwise;
}
