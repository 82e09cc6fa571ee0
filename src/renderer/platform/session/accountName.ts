/** Under which name the account is shown in this window. */
import { create } from 'zustand';
import type { SessionUser } from '../../../shared/channels/auth.ts';
import { captureAccountScope, invokeMain, isAccountScopeCurrent } from '../../bridge/index.ts';

const NAME_FIELDS = ['displayName', 'display_name', 'fullName', 'full_name', 'name'] as const;

/** The name that others see, once it is known; null while it is not, and where there is none. */
const useProfileName = create<{ name: string | null }>(() => ({ name: null }));

export async function readProfileName(): Promise<void> {
  const scope = captureAccountScope();
  const answer = await invokeMain('auth:get-display-name').catch(() => null);
  // Without an answer the name of the sign-in does as well.
  if (answer?.ok && isAccountScopeCurrent(scope)) useProfileName.setState({ name: answer.displayName });
}

export async function saveProfileName(displayName: string) {
  const scope = captureAccountScope();
  const answer = await invokeMain('auth:update-display-name', { displayName });
  if (answer.ok && isAccountScopeCurrent(scope)) useProfileName.setState({ name: answer.displayName });
  return answer;
}

export function useAccountName(user: SessionUser): string {
  return useProfileName(({ name }) => name) || accountDisplayName(user, user.id);
}

/** What the sign-in itself says of the user's name. */
export function accountDisplayName(
  user: Pick<SessionUser, 'email' | 'user_metadata'> | null | undefined,
  fallback: string,
): string {
  const names = [...NAME_FIELDS.map((field) => user?.user_metadata?.[field]), user?.email];
  return names.find((name): name is string => typeof name === 'string' && name.trim() !== '') ?? fallback;
}
