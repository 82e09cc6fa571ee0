/*
 * Replays one history of sign-ins and sign-outs per table row against a fake window, then checks
 * whether the window survived. The steps run in order after the watcher is attached, and the
 * shared session provider is cleared after each row so that no session leaks into the next.
 */
import { afterEach, expect, test } from 'vitest';
import { type AuthSession, authSessionProvider as provider } from '../../supabase/auth/authSessionProvider.ts';
import { closeOnAccountChange } from './accountFollow.ts';
import { createFakeWindow } from './fakeWindow.ts';

const sessionOf = (id: string) => ({ access_token: id, user: { id } }) as AuthSession;
const signIn = (id: string) => provider.beginSessionIncarnation(sessionOf(id));
const expire = () => provider.markReauthRequired();

afterEach(provider.clearCurrentSession);

test.each<[string, boolean, (() => unknown)[], boolean]>([
  ['the session expires', false, [expire], false],
  ['the session expires, but the window may have unsaved work', true, [expire], true],
  ['the user signs in again', true, [expire, () => signIn('mina')], true],
  ['another user signs in instead', true, [expire, () => signIn('jun')], false],
  ['the user leaves instead', true, [expire, provider.clearCurrentSession], false],
  ['the user signs out', true, [provider.clearCurrentSession], false],
])('when %s', (_case, keepWhenExpired, steps, staysOpen) => {
  // Sign in before attaching the watcher, which takes the current user as its default `userId`.
  signIn('mina');
  const { window } = createFakeWindow();
  closeOnAccountChange(window, { keepWhenExpired });
  for (const step of steps) step();
  expect(window.destroyed).toBe(!staysOpen);
});
