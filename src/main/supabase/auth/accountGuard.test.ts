/*
 * Checks that work started under one account hands over neither its result nor its error once that
 * account has changed. Each table row starts two guarded operations, triggers one event while both
 * are pending, and compares their outcomes and the answer of isSameSignIn with the expected ones.
 * The cases share the provider singleton, so its session is reset before each of them.
 */
import { beforeEach, expect, it } from 'vitest';
import { codeOf } from '../../../shared/errors/codedError.ts';
import { createAccountGuard, isSameSignIn } from './accountGuard.ts';
import { authSessionProvider as provider } from './authSessionProvider.ts';
import { testSession as session } from './testBackEnd.ts';

const USER = '11111111-1111-4111-8111-111111111111';
const OTHER = '22222222-2222-4222-8222-222222222222';

beforeEach(() => {
  provider.clearCurrentSession();
  provider.beginSessionIncarnation(session(USER));
});

const replaceUser = () => void provider.setCurrentSession(session(OTHER));
const renewTokens = () => void provider.applyRefreshedSessionTokens(session(USER, { name: 'new' }));
const signInAgain = () => void provider.beginSessionIncarnation(session(USER));
const signOutAndIn = () => {
  provider.clearCurrentSession();
  signInAgain();
};

// A second sign-in of the same user keeps the account scope valid, so both guards let their
// outcome through, but it starts a new incarnation, which isSameSignIn rejects. A sign-out in
// between ends the scope for good, even though the same user returns.
it.each([
  ['nothing', () => {}, { result: 'answer', error: 'refused', sameSignIn: true }],
  ['renewed tokens', renewTokens, { result: 'answer', error: 'refused', sameSignIn: true }],
  ['another sign-in of the same user', signInAgain, { result: 'answer', error: 'refused', sameSignIn: false }],
  ['a sign-out and a sign-in', signOutAndIn, { result: 'changed', error: 'changed', sameSignIn: false }],
  ['another user', replaceUser, { result: 'changed', error: 'changed', sameSignIn: false }],
])('returns results only for the same account, after %s', async (_event, happen, expected) => {
  const accountChanged = () => Object.assign(new Error(), { code: 'changed' });
  const signIn = { userId: USER, sessionIncarnation: provider.getSessionIncarnation() };
  const guard = createAccountGuard({ expectedUserId: USER, accountChanged });
  const failing = createAccountGuard({ accountChanged });
  // Replaced as soon as `failing.run` is called, because it runs the operation synchronously up to
  // its first await.
  let fail = () => {};
  const error = failing
    .run(
      () => new Promise((_resolve, reject) => (fail = () => reject(Object.assign(new Error(), { code: 'refused' })))),
    )
    .catch(codeOf);
  const result = guard
    .run(async () => {
      // The event falls between the check before the operation and the one after it. It also
      // precedes `fail()`, so the other guard sees its rejection only after the change.
      happen();
      return 'answer';
    })
    .catch(codeOf);
  fail();
  expect({ result: await result, error: await error, sameSignIn: isSameSignIn(signIn, provider) }).toEqual(expected);
});

it('rejects a user who is not signed in before running the operation', async () => {
  const guard = createAccountGuard({ expectedUserId: OTHER });
  let ran = false;
  const outcome = guard.run(() => {
    ran = true;
  });
  expect([await outcome.catch(codeOf), ran]).toEqual(['auth_account_changed', false]);
});
