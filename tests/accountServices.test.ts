/** Account services of the main process, against the local cloud with real tokens, row security and leases. */
import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { CloudControl } from '../cloud/contract.ts';
import { startCloud } from '../cloud/start.ts';
import { handleGetDisplayName, handleUpdateDisplayName } from '../src/main/services/account/accountProfileService.ts';
import {
  recoverAccountWrites,
  releaseHeldLeases,
  runHistoryWrite,
  runProjectWrite,
} from '../src/main/services/account/accountWriteLeaseExecution.ts';
import { createHelpGuideHandlers } from '../src/main/services/account/helpGuideService.ts';
import { requestJson } from '../src/main/services/ai/server/paidAiServerClient.ts';
import { authRepository } from '../src/main/supabase/auth/authRepository.ts';
import { authSessionProvider as provider } from '../src/main/supabase/auth/authSessionProvider.ts';
import { createPasswordRecoverySession } from '../src/main/supabase/auth/passwordRecoverySession.ts';
import { ensureFreshSession, saveSession } from '../src/main/supabase/auth/sessionRefresh.ts';
import { createSupportInquiryServerClient } from '../src/main/supabase/supportInquiryServerClient.ts';
import { getUserScopedDataContext } from '../src/main/supabase/userDataClient.ts';
import { bindAppPaths } from '../src/main/utils/appPaths.ts';
import {
  clearSignupSurvey,
  readSignupSurvey,
  saveSignupSurvey,
  startSignupSurvey,
} from '../src/shared/signupSurvey/signupSurveyStore.ts';

/**
 * Holds the data of the cloud and of the program, so a run leaves nothing behind in the user's own
 * folders.
 */
const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'account-services-'));
/**
 * The tests share this account and run in order. The password here is valid only until the
 * recovery test changes it.
 */
const credentials = { email: 'user@example.com', password: 'correct horse' };
let cloud: CloudControl;

// The environment and the paths are set before the first call to a service, as the services need
// the address of the local cloud and a folder for their data. The imports above have already been
// evaluated by then.
beforeAll(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {}); // Hides the warning about the missing keyring.
  cloud = await startCloud({ folder: path.join(folder, 'cloud') });
  Object.assign(process.env, cloud.environment, { PROJECT_WRITE_LEASE_ENABLED: '1' });
  bindAppPaths({ userDataFolder: path.join(folder, 'data'), packaged: false, platform: 'linux' });

  await authRepository.signUpWithEmail(credentials);
  // Opening the link confirms the address. The returned tokens aren't used, because the session
  // comes from the sign-in below.
  await followLastMail();
  const { data } = await authRepository.signInWithPassword(credentials);
  provider.beginSessionIncarnation(data.session!);
  saveSession(data.session);
});
afterAll(async () => {
  // The cloud keeps its files in the folder, so it has to stop before the folder is removed.
  await cloud.stop();
  fs.rmSync(folder, { recursive: true });
});

/**
 * A function, because the scope has to be captured after the sign-in and anew for each call.
 */
const scope = () => provider.captureAccountScope();

/** Opens the link as a browser does, and returns the tokens that the page passes to the program. */
async function followLastMail() {
  // Takes the newest mail, so call this right after the action that sends one.
  const [mail] = await cloud.sql<{ link: string }>('select link from local_cloud.outbox order by id desc limit 1');
  // The tokens are in the `Location` header of the redirect. Following it would lose them, as the
  // response would then be that of the target page.
  const opened = await fetch(mail!.link, { redirect: 'manual' });
  // The tokens come after the "#", in the form of a query. `slice(1)` removes the "#", which would
  // otherwise become part of the first name.
  const tokens = new URLSearchParams(new URL(opened.headers.get('location')!).hash.slice(1));
  return { access_token: tokens.get('access_token')!, refresh_token: tokens.get('refresh_token')! };
}

it('renews the session and uses the new one for requests', async () => {
  const before = provider.getCurrentSession()?.refresh_token;
  // The session is only moments old, so the renewal has to be forced.
  expect(await ensureFreshSession({ force: true })).toMatchObject({ user: { email: credentials.email } });
  // A renewal replaces the refresh token too, so the provider must not keep the old one.
  expect(provider.getCurrentSession()?.refresh_token).not.toBe(before);
  expect((await getUserScopedDataContext()).error).toBeUndefined();
});

it('stores the display name, the help guide, the survey and the support inquiries', async () => {
  // Spaces at the ends are removed, and each run of whitespace inside, here a space, a line break
  // and a space, becomes one space.
  expect(await handleUpdateDisplayName({ displayName: '  Kim \n Ji-woo ' })).toEqual({
    ok: true,
    displayName: 'Kim Ji-woo',
  });
  expect(await handleGetDisplayName()).toEqual({ ok: true, displayName: 'Kim Ji-woo' });

  const userId = scope().userId!;
  const guide = createHelpGuideHandlers();
  expect(await guide.get(undefined)).toEqual({ success: true, userId, helpGuide: null });
  await guide.save({ userId, helpGuide: { step: 3 } });
  expect(await guide.get({ userId })).toEqual({ success: true, userId, helpGuide: { step: 3 } });
  // The id of another account is refused. An answer of null would look like an account without a
  // saved guide.
  expect(await guide.get({ userId: randomUUID() })).toEqual({ success: false, error: 'project_write_account_changed' });

  const context = await getUserScopedDataContext();
  // Also narrows the type, so that the context can be passed on below.
  if (context.error) throw new Error(context.error);
  expect(await readSignupSurvey(context)).toEqual({ success: true, survey: null });
  expect(await startSignupSurvey(context)).toMatchObject({ survey: { status: 'in_progress' } });
  // The survey can be started only once per account, so a second start doesn't show it again.
  expect(await startSignupSurvey(context)).toEqual({ success: false, error: 'signup_survey_already_shown' });
  const survey = { status: 'completed', lastStep: 4, role: 'student', goals: ['ai_video'] };
  expect(await saveSignupSurvey({ ...context, survey })).toMatchObject({ survey });
  // Once the survey is completed, saving it again is refused, even with the same content.
  expect(await saveSignupSurvey({ ...context, survey })).toEqual({ success: false, error: 'signup_survey_not_saved' });
  expect(await clearSignupSurvey(context)).toMatchObject({ survey: { status: 'cleared', goals: [] } });

  const support = createSupportInquiryServerClient();
  const asked = { category: 'other', subject: 'Hello', body: 'A question', requestKey: randomUUID() };
  const { inquiry } = await support.createInquiry(asked);
  // The request key identifies the request. Sending it again returns the existing inquiry, so a
  // client can repeat a request whose answer it didn't get.
  expect(await support.createInquiry(asked)).toMatchObject({ replayed: true, inquiry: { id: inquiry.id } });
  await support.addMessage({ inquiryId: inquiry.id, body: 'And another', requestKey: randomUUID() });
  // The array has to match in length as well, which proves that the repeated request didn't create
  // a second inquiry.
  expect((await support.listInquiries()).inquiries).toMatchObject([{ id: inquiry.id }]);
  const { messages } = await support.getInquiry({ inquiryId: inquiry.id });
  expect(messages.map(({ body }) => body)).toEqual(['A question', 'And another']);
});

it('changes a forgotten password without affecting the signed-in session', async () => {
  await authRepository.requestPasswordRecovery(credentials);
  // The recovery mail is the newest one now, and its tokens open a session that is separate from
  // the signed-in one.
  const { data } = await createPasswordRecoverySession(await followLastMail());
  const handle = data!.handle;
  // The account has no second factor, so there is nothing to verify, and the password can be
  // changed without it.
  expect(await handle.verifyMfa('123456')).toMatchObject({ error: { code: 'password_recovery_mfa_unavailable' } });
  const password = 'a better one';
  expect(await handle.updatePassword(password)).toMatchObject({ error: null });
  // The second call runs after the first has finished. Disposing twice is allowed, but the handle
  // can't change a password afterwards.
  expect([await handle.dispose(), await handle.dispose()]).toEqual([{ error: null }, { error: null }]);
  expect(await handle.updatePassword('late')).toMatchObject({
    error: { message: 'password_recovery_session_required' },
  });

  // Proves that the new password is valid. The following tests continue with this session.
  const { data: signedIn } = await authRepository.signInWithPassword({ ...credentials, password });
  provider.beginSessionIncarnation(signedIn.session!);
  saveSession(signedIn.session);
  // The token has three parts like a real one but can't be used. The result carries an error
  // instead of an exception.
  const stale = await createPasswordRecoverySession({ access_token: 'a.b.c', refresh_token: 'gone' });
  expect(stale).toMatchObject({ data: null, error: expect.anything() });
});

it('releases a lease when the response to its request was lost', async () => {
  // The server handles the request, but its answer doesn't arrive. The lease then exists although
  // the caller never learns about it.
  await cloud.fault({ path: '/api/account/write-lease/acquire', times: 2, effect: 'drop-answer' });
  const write = vi.fn(async () => ({ success: true }));
  await expect(runHistoryWrite({ write, expectedAccountScope: scope() })).rejects.toMatchObject({
    code: 'account_write_lease_acquire_failed',
  });
  // Without a confirmed lease, nothing may be written.
  expect(write).not.toHaveBeenCalled();
  // The lease that was left behind must not block the next write.
  expect(await runHistoryWrite({ write, expectedAccountScope: scope() })).toEqual({ success: true });
  await runProjectWrite({ write, expectedAccountScope: scope() });
  // Gives back what is still held, so that every lease has a reason for its release in the query
  // below.
  await releaseHeldLeases();
  expect(await recoverAccountWrites(scope())).toEqual({ recovered: 0, pending: 0, skipped: false });
  // One lease failed because its answer was lost, and the other two belong to the history write
  // and the project write. Sorting by the reason makes the order of the rows predictable.
  expect(await cloud.sql('select released_reason from api.write_leases order by released_reason')).toEqual([
    { released_reason: 'completed' },
    { released_reason: 'completed' },
    { released_reason: 'failed' },
  ]);
});

it('refuses requests of an account that was signed out on another device', async () => {
  // Ends the session on the server only, while the program still holds its tokens. This has to be
  // the last test, as the others need a valid session.
  await cloud.sql('delete from auth.sessions');
  await expect(requestJson('/api/account/help-guide', { expectedAccountScope: scope() })).rejects.toMatchObject({
    code: 'auth_session_expired',
  });
  // The refusal is also kept as a state, from which the program can tell that a new sign-in is
  // needed.
  expect(provider.getReauthState()).toMatchObject({ reason: 'session_expired' });
});
