import { type AuthField, refusalTextOf } from './authRefusals.ts';
import { describeAuthError, fieldOfAuthError } from './describeAuthError.ts';
import type { SignIn, SignInState } from './signIn.ts';

export interface AuthViewProps {
  auth: SignIn;
  view: AuthViewModel;
}

export interface AuthViewModel extends SignInState {
  /** The refusal in words, where it is about no field of the view. */
  error: string | null;
  fieldErrors: { [Field in AuthField]?: string };
  /** The account waits for the link of its mail, which can be sent again. */
  isUnconfirmed: boolean;
  /** Who has to sign in again: nobody else may take their place in this window. Empty for one without an address. */
  account: string | null;
  /** Why the sign-in screen is there at all, where the person did not ask for it. */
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
    isUnconfirmed: refusalTextOf(refusal?.error ?? '')?.text === 'errors.unconfirmed',
  };
}
