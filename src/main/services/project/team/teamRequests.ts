/** Requests to the API server's team routes, each for the account that the page names. */
import { z } from 'zod';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { uuid } from '../../../../shared/records/shapes.ts';
import { type AccountSessions, createAccountGuard } from '../../../supabase/auth/accountGuard.ts';
import { type RequestJson, type RequestJsonOptions, requestJson } from '../../ai/server/paidAiServerClient.ts';

export interface TeamRequestOptions {
  requestJson?: RequestJson;
  sessions?: AccountSessions;
}

/** The page counts its account changes separately, so only the user of its scope is compared. */
const pageScope = z.strictObject({ userId: uuid, generation: z.int() });

/** `area` begins every code. */
export function createTeamRequests(area: string, { requestJson: request = requestJson, sessions }: TeamRequestOptions) {
  if (typeof request !== 'function') throw codedError(`${area}_transport_unavailable`);
  const accountChanged = () => codedError(`${area}_account_changed`);

  return {
    /** Tests the input before anything else, so that a wrong one always gets the same code. */
    read<Input>(shape: z.ZodType<Input>, input: LooseRecord): Input {
      const { data, success } = shape.safeParse(input);
      if (!success) throw codedError(`${area}_input_invalid`);
      return data;
    },
    /** Hands the answer back as it is: refusals are answers, too. */
    async send(
      { expectedAccountScope }: LooseRecord,
      route: string,
      {
        body,
        ...options
      }: Pick<RequestJsonOptions, 'method' | 'timeoutMs'> & {
        /** A function is called after the account was checked: of two faults, the caller hears of the account first. */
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
