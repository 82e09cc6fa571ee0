/** The name of the account that this window shows. */
import { useEffect } from 'react';
import { create } from 'zustand';
import type { SessionUser } from '../../../shared/channels/auth.ts';
import { captureAccountScope, invokeMain, isAccountScopeCurrent } from '../../bridge/index.ts';
import { useReturnToWindow } from '../useReturnToWindow.ts';

const NAME_FIELDS = ['displayName', 'display_name', 'fullName', 'full_name', 'name'] as const;

/** The display name of the profile. Null until it is loaded, or if there is none. */
const useProfileName = create<{ name: string | null }>(() => ({ name: null }));

/** Keeps the name up to date in this window, because the user may change it on another computer. */
export function useProfileNameUpdates(user: SessionUser | null): void {
  const refresh = () => void (user && readProfileName());
  useEffect(refresh, [user]);
  useReturnToWindow(refresh);
}

async function readProfileName(): Promise<void> {
  const scope = captureAccountScope();
  const before = useProfileName.getState().name;
  const answer = await invokeMain('auth:get-display-name').catch(() => null);
  // If the request fails, the name from the sign-in is shown.
  if (!answer?.ok || !isAccountScopeCurrent(scope)) return;
  // The user may have saved a new name meanwhile.
  if (useProfileName.getState().name === before) useProfileName.setState({ name: answer.displayName });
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

/**
 * Returns the name without the domain of an email address. Accounts without a name show their address instead, which
 * clients must not see on a stamp.
 */
export const publicNameOf = (name: string): string => name.replace(/(?<=\S)@\S+/, '').trim();

/** Returns the user's name according to the sign-in, or the fallback. */
export function accountDisplayName(
  user: Pick<SessionUser, 'email' | 'user_metadata'> | null | undefined,
  fallback: string,
): string {
  const names = [...NAME_FIELDS.map((field) => user?.user_metadata?.[field]), user?.email];
  return names.find((name): name is string => typeof name === 'string' && name.trim() !== '') ?? fallback;
}
