/**
 * Reads and sends the account's messages to the support team. The message of each error is its code, because pages
 * receive only that.
 */
import { z } from 'zod';
import { type CodedError, codedError, codeOf } from '../../shared/errors/codedError.ts';
import { readExact } from '../../shared/records/exactRecord.ts';
import { isUuid } from '../../shared/records/shapes.ts';
import {
  newSupportInquiry,
  newSupportMessage,
  type SupportInquiryDetail,
  type SupportInquiryList,
  type SupportInquiryReceipt,
  type SupportMessageReceipt,
  supportInquiryChoice,
  supportInquiryDetail,
  supportInquiryList,
  supportInquiryReceipt,
  supportMessageReceipt,
} from '../../shared/support/supportInquiryContract.ts';
import { type RequestJson, requestJson as sendJson } from '../services/ai/server/paidAiServerClient.ts';
import { type AccountSessions, createAccountGuard } from './auth/accountGuard.ts';
import { type AccountScope, authSessionProvider } from './auth/authSessionProvider.ts';

/**
 * Both parts have working defaults, so only tests or special callers need to set them.
 */
export interface SupportInquiryClientOptions {
  accountProvider?: AccountSessions;
  requestJson?: RequestJson;
}

/**
 * Serves two purposes: GET lists the inquiries and POST creates one.
 */
export const SUPPORT_INQUIRY_LIST_ROUTE = '/api/support/v1/inquiries';
export const SUPPORT_INQUIRY_DETAIL_ROUTE = '/api/support/v1/inquiry';
export const SUPPORT_INQUIRY_MESSAGE_ROUTE = '/api/support/v1/inquiry/message';

/**
 * Accepts 3 to 81 characters, such as `support_inquiry_closed`. A text with spaces or capitals
 * doesn't match.
 */
const SERVER_CODE = /^[a-z][a-z0-9_]{2,80}$/;

const isFunction = (value: unknown) => typeof value === 'function';
/**
 * Unknown keys are refused. The `?.` makes a null provider fail the check instead of throwing. Zod
 * calls a default that is a function, so `sendJson` is wrapped in another one. Otherwise it would
 * be called while the options are parsed.
 */
const clientOptions = z.strictObject({
  accountProvider: z
    .custom<AccountSessions>(
      (given) =>
        isFunction((given as AccountSessions | null)?.captureAccountScope) &&
        isFunction((given as AccountSessions | null)?.isAccountScopeCurrent),
    )
    .default(authSessionProvider),
  requestJson: z.custom<RequestJson>(isFunction).default(() => sendJson),
});

export function createSupportInquiryServerClient(options: SupportInquiryClientOptions = {}) {
  const parsed = clientOptions.safeParse(options);
  if (!parsed.success) throw codedError('support_inquiry_client_configuration_invalid');
  const { accountProvider, requestJson } = parsed.data;

  // Sends one request for the account that is signed in at this moment. The scope is captured anew
  // for each call, so one client can outlive a change of account. A body turns the request into a
  // POST.
  async function scopedRequest(path: string, body?: object): Promise<unknown> {
    const account = createAccountGuard({ sessions: accountProvider });
    // `requireScope` throws here, before `account.run`, so nothing is sent if nobody is signed in.
    const request = { method: body ? 'POST' : 'GET', body, expectedAccountScope: requireScope(account.scope) };
    return account.run(() =>
      requestJson(path, request).catch((error: unknown) => {
        throw serverRefusal(error) ?? error;
      }),
    );
  }

  // The methods check their payload before they call `scopedRequest`. Invalid input is therefore
  // reported even to a signed-out user and never reaches the server.
  return Object.freeze({
    async listInquiries(payload?: unknown): Promise<SupportInquiryList> {
      if (payload !== undefined && payload !== null) throw invalidInput();
      return readExact(supportInquiryList, await scopedRequest(SUPPORT_INQUIRY_LIST_ROUTE), invalidAnswer);
    },

    async getInquiry(payload: unknown): Promise<SupportInquiryDetail> {
      const { inquiryId } = readExact(supportInquiryChoice, payload, invalidInput);
      // The id goes into the URL as it is, so it has to pass `supportInquiryChoice` first.
      const answer = await scopedRequest(`${SUPPORT_INQUIRY_DETAIL_ROUTE}?id=${inquiryId}&includeVersion=1`);
      return readExact(supportInquiryDetail, answer, invalidAnswer);
    },

    async createInquiry(payload: unknown): Promise<SupportInquiryReceipt> {
      const inquiry = readExact(newSupportInquiry, payload, invalidInput);
      return readExact(supportInquiryReceipt, await scopedRequest(SUPPORT_INQUIRY_LIST_ROUTE, inquiry), invalidAnswer);
    },

    async addMessage(payload: unknown): Promise<SupportMessageReceipt> {
      const message = readExact(newSupportMessage, payload, invalidInput);
      const answer = await scopedRequest(SUPPORT_INQUIRY_MESSAGE_ROUTE, message);
      const receipt = readExact(supportMessageReceipt, answer, invalidAnswer);
      // The schema checks only the shape. This comparison ensures that the receipt belongs to the
      // inquiry the message was sent to.
      if (receipt.inquiry.id !== message.inquiryId) throw invalidAnswer();
      return receipt;
    },
  });
}

/**
 * Requires a UUID as the user id, so the null of a signed-out account is refused.
 */
function requireScope(scope: AccountScope): AccountScope {
  if (!isUuid(scope.userId) || !Number.isInteger(scope.generation)) throw codedError('support_inquiry_auth_required');
  return scope;
}

/**
 * Returns a new error if the server stated a code, otherwise null, and the caller then throws the
 * original. Status 409 with `support_inquiry_closed` is translated. The status `'timeout'` isn't
 * an integer, so that error stays as it is. The original is kept as `cause`.
 */
function serverRefusal(error: unknown): CodedError | null {
  const code = codeOf(error) ?? '';
  const isStated = Number.isInteger((error as { status?: unknown } | null)?.status);
  return isStated && SERVER_CODE.test(code) ? codedError(code, { cause: error }) : null;
}

function invalidInput(): CodedError {
  return codedError('support_inquiry_client_input_invalid');
}

/**
 * Used for malformed answers and for receipts of another inquiry, so the code doesn't tell them
 * apart.
 */
function invalidAnswer(): CodedError {
  return codedError('support_inquiry_response_invalid');
}
