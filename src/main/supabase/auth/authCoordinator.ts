/** The operations that change who is signed in. Only one of them runs at a time. */
import type { SocialProvider } from '../../../shared/channels/auth.ts';
import { createAdminMfaEnrollmentService } from '../../services/account/adminMfaEnrollmentService.ts';
import { authRepository } from './authRepository.ts';
import { authSessionProvider as provider } from './authSessionProvider.ts';
import { type AuthTransitionKind, runAuthTransition } from './authTransition.ts';
import { handleSigninUnlocked, handleSignupUnlocked } from './emailSignIn.ts';
import { handleCancelPasswordRecoveryUnlocked, handleCompletePasswordRecoveryUnlocked } from './passwordRecovery.ts';
import {
  handleChangePasswordUnlocked,
  handleReauthenticateOAuthUnlocked,
  handleReauthenticatePasswordUnlocked,
} from './reauthentication.ts';
import { saveSession } from './sessionRefresh.ts';
import { consumeOAuthTokensUnlocked } from './signInCallback.ts';
import { handleSignoutUnlocked } from './signOut.ts';
import { handleSocialSigninUnlocked } from './socialSignIn.ts';

export { handleResendConfirmation } from './emailSignIn.ts';
export { handleRequestPasswordRecovery } from './passwordRecovery.ts';
export { handleGetReauthState } from './reauthentication.ts';
export { peekAppleRevocationGrant } from './reauthRecords.ts';
export { handleAcceptedAccountDeletion, handleForceSignout, handleGetSession } from './signOut.ts';

/**
 * These constants are built while the module loads, which works because the helpers below are
 * hoisted function declarations. As arrow functions in constants, they would not be initialized
 * yet and loading would throw.
 */
export const handleSignup = oneAtATime('signup', handleSignupUnlocked);
export const handleSignin = oneAtATime('signin', handleSigninUnlocked);
/**
 * The provider is fixed here, so the resulting function takes no arguments.
 */
export const handleSigninGoogle = socialSignin('google');
export const handleSigninKakao = socialSignin('kakao');
export const handleSigninApple = socialSignin('apple');
export const consumeOAuthTokens = oneAtATime('consume-oauth-tokens', consumeOAuthTokensUnlocked);
export const handleChangePassword = oneAtATime('change-password', handleChangePasswordUnlocked);
export const handleReauthenticatePassword = oneAtATime('reauthenticate-password', handleReauthenticatePasswordUnlocked);
export const handleReauthenticateOAuth = oneAtATime('reauthenticate-oauth', handleReauthenticateOAuthUnlocked);
export const handleCompletePasswordRecovery = oneAtATime(
  'complete-password-recovery',
  handleCompletePasswordRecoveryUnlocked,
);
export const handleCancelPasswordRecovery = oneAtATime(
  'cancel-password-recovery',
  handleCancelPasswordRecoveryUnlocked,
);
export const handleSignout = oneAtATime('signout', handleSignoutUnlocked);

/**
 * Wraps an operation so that each call goes through `runAuthTransition` under the given kind. The
 * payload and answer types are inferred from the operation, so callers keep its exact parameters.
 */
function oneAtATime<Payload extends unknown[], Answer>(
  kind: AuthTransitionKind,
  operation: (...payload: Payload) => Promise<Answer>,
) {
  // The operation is passed as a function and not called here, so that `runAuthTransition` decides
  // when it starts.
  return (...payload: Payload) => runAuthTransition(kind, () => operation(...payload));
}

/**
 * Gives each provider its own kind, for example 'signin-google' for 'google'.
 */
function socialSignin(socialProvider: SocialProvider) {
  return () => runAuthTransition(`signin-${socialProvider}`, () => handleSocialSigninUnlocked(socialProvider));
}

let adminMfa: ReturnType<typeof createAdminMfaEnrollmentService> | null = null;

/**
 * Creates the service on first use and then returns the same one. A new service for each call
 * would add another session listener every time and would not share its pending enrollment with
 * the call that follows.
 */
function adminMfaEnrollment() {
  if (adminMfa) return adminMfa;
  // The provider's members are spread first, so `repository` and `saveSession` would win over
  // members of the same name.
  const enrollment = createAdminMfaEnrollmentService({ ...provider, repository: authRepository, saveSession });
  // A change that leaves nobody signed in drops the pending enrollment, so it can't be continued
  // after a sign-out. A change that still names a user leaves it alone.
  provider.subscribeSessionChanges(({ userId }) => {
    if (!userId) enrollment.clearPending();
  });
  adminMfa = enrollment;
  return enrollment;
}

/**
 * Unlike the operations above, these four call the service directly and are not wrapped in
 * `runAuthTransition` here.
 */
export const getAdminMfaEnrollmentStatus = (userId: string) => adminMfaEnrollment().status(userId);
export const beginAdminMfaEnrollment = (userId: string) => adminMfaEnrollment().begin(userId);
export const verifyAdminMfaEnrollment = (userId: string, code: string) => adminMfaEnrollment().verify(userId, code);
export const cancelAdminMfaEnrollment = (userId: string) => adminMfaEnrollment().cancel(userId);
