/** Returns the messages of the account screens for error codes. `describeAuthError` has those for signing in. */
import type { ParseKeys } from 'i18next';
import { i18n } from '../../locales/index.ts';
import { describeAuthError } from '../signIn/describeAuthError.ts';
import type { SendingFailure } from './useSending.ts';

type AccountTextKey = Extract<ParseKeys<['account']>, `errors.${string}`>;

const TEXTS: Readonly<Record<string, AccountTextKey>> = {
  display_name_invalid: 'errors.nameInvalid',
  display_name_read_failed: 'errors.notSaved',
  display_name_update_failed: 'errors.notSaved',
  profile_not_found: 'errors.notSaved',
  account_self_delete_cutover_disabled: 'errors.deletionOff',
  account_self_delete_request_invalid: 'errors.deletionFailed',
  account_self_delete_client_input_invalid: 'errors.deletionFailed',
  account_self_delete_request_failed: 'errors.deletionFailed',
  account_self_delete_team_owner: 'errors.deletionTeamOwner',
  account_self_delete_request_uncertain: 'errors.deletionUncertain',
  account_self_delete_session_termination_failed: 'errors.deletionSignOut',
  signup_survey_save_failed: 'errors.notSaved',
  signup_survey_not_saved: 'errors.notSaved',
  project_write_account_changed: 'errors.accountChanged',
  support_inquiry_auth_required: 'errors.signInAgain',
  support_inquiry_client_input_invalid: 'errors.inquiryInvalid',
  support_inquiry_invalid: 'errors.inquiryInvalid',
  support_inquiry_message_invalid: 'errors.inquiryInvalid',
  support_inquiry_closed: 'errors.inquiryClosed',
  support_inquiry_not_found: 'errors.inquiryGone',
  support_inquiry_response_invalid: 'errors.serverBusy',
  auth_session_expired: 'errors.signInAgain',
  auth_session_unavailable: 'errors.offline',
  paid_ai_server_not_configured: 'errors.notConfigured',
  invalid_server_response: 'errors.serverBusy',
};

export function accountErrorText(failure: SendingFailure): string {
  const code = failure.error ?? failure.code ?? '';
  const key = Object.hasOwn(TEXTS, code) ? TEXTS[code] : undefined;
  if (key) return i18n.t(`account:${key}`);
  return code.startsWith('http_5') ? i18n.t('account:errors.serverBusy') : describeAuthError(failure);
}
