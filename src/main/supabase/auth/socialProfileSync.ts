/**
 * Copies the name and picture of a Google or Kakao account to the user's profile. The back end always overwrites the
 * name, so a name that the user chose here is restored afterwards. Errors never delay or prevent the sign-in.
 */
import type { User } from '@supabase/supabase-js';
import { z } from 'zod';
import { codedError, codeOf } from '../../../shared/errors/codedError.ts';
import { MAX_DISPLAY_NAME_LENGTH } from '../../../shared/limits.ts';
import { handleGetDisplayName, handleUpdateDisplayName } from '../../services/account/accountProfileService.ts';
import { getUserScopedDataContext } from '../userDataClient.ts';
import {
  type AccountScope,
  type AuthSession,
  authSessionProvider as provider,
  userIdOf,
} from './authSessionProvider.ts';

/** The providers to copy from, with the issuer that identifies each of them in the user's data. */
const SYNCED_PROVIDERS = { google: 'https://accounts.google.com', kakao: 'https://kapi.kakao.com' };

const syncReceipt = z.tuple([
  z.object({
    display_name: z.string().min(1).max(MAX_DISPLAY_NAME_LENGTH),
    avatar_source_url: z.string().max(2048).nullable(),
  }),
]);

export async function syncOwnSocialProfileBestEffort(
  expectedUserId: string | null,
  session: AuthSession,
): Promise<boolean> {
  if (!isSupportedSocialAuthSession(expectedUserId, session)) return false;
  const scope = provider.captureAccountScope();
  if (scope.userId !== expectedUserId) return false;
  try {
    const chosenName = await readStoredDisplayNameBestEffort(scope);
    if (!provider.isAccountScopeCurrent(scope)) return false;
    const context = await getUserScopedDataContext();
    if (context.error) throw codedError(context.error);
    const { data, error } = await context.client.rpc('sync_own_social_profile');
    if (error) throw error;
    const receipt = syncReceipt.safeParse(data);
    if (!receipt.success || !provider.isAccountScopeCurrent(scope)) {
      throw codedError('project_profile_sync_receipt_invalid');
    }
    const [{ display_name: syncedName }] = receipt.data;
    // Accounts without a chosen name have their e-mail address as the name. The provider's name is better than that.
    const isChosen = chosenName !== null && chosenName !== session.user.email && chosenName !== syncedName;
    if (isChosen) await restoreStoredDisplayNameBestEffort(chosenName);
    return true;
  } catch (error) {
    const name = error instanceof Error ? error.name : null;
    console.warn('[Auth] Social profile sync skipped:', codeOf(error) ?? name ?? 'project_profile_sync_failed');
    return false;
  }
}

function isSupportedSocialAuthSession(expectedUserId: string | null, session: AuthSession): boolean {
  return !!expectedUserId && userIdOf(session) === expectedUserId && isSyncedUser(session.user);
}

function isSyncedUser({ app_metadata: account, user_metadata: profile }: User): boolean {
  const linked: readonly unknown[] = Array.isArray(account?.providers) ? account.providers : [];
  return Object.entries(SYNCED_PROVIDERS).some(
    ([name, issuer]) => account?.provider === name || (profile?.iss === issuer && linked.includes(name)),
  );
}

async function readStoredDisplayNameBestEffort(scope: AccountScope): Promise<string | null> {
  const stored = await handleGetDisplayName().catch(() => null);
  return stored?.ok && provider.isAccountScopeCurrent(scope) ? stored.displayName || null : null;
}

async function restoreStoredDisplayNameBestEffort(displayName: string): Promise<void> {
  await handleUpdateDisplayName({ displayName }).catch(() => {
    // Ignore the error: the user can change the name in the settings.
  });
}
