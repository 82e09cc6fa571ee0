import { type AuthField, refusalTextOf } from './authRefusals.ts';
import { describeAuthError, fieldOfAuthError } from './describeAuthError.ts';
import type { SignIn, SignInState } from './signIn.ts';

export interface AuthViewProps {
  auth: SignIn;
  view: AuthViewModel;
}

export interface AuthViewModel extends SignInState {
  /** The error message, unless it belongs to a field. */
  error: string | null;
  fieldErrors: { [Field in AuthField]?: string };
  /** The email address is not confirmed yet, and the email can be sent again. */
  isUnconfirmed: boolean;
  /**
   * The address of the user who has to sign in again, or empty if the account has none. Null if anybody may sign in.
   */
  account: string | null;
  /** Explains why the sign-in screen is shown, if the user did not open it. */
  occasion: string | null;
}

export function authViewModel(
  state: SignInState,
  { account, occasion }: Pick<AuthViewModel, 'account' | 'occasion'>,
): AuthViewModel {
  const { refusal, browserTrip } = state;
  const text = refusal && describeAuthError(refusal, { provider: browserTrip });
  const field = refusal && fieldOfAuthError(refusal);
  return {
    ...state,
    account,
    occasion,
    error: field ? null : text,
    fieldErrors: field && text ? { [field]: text } : {},
    isUnconfirmed: (refusal && refusalTextOf(refusal))?.text === 'errors.unconfirmed',
  };
}
