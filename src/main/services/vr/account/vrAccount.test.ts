import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { setUpVrAccount, signIn, USERS } from '../testVrAccount.ts';
import { accountStorageKey, requireVrAccountContext, runVrAccountOperation } from './vrAccountScope.ts';
import { authorizeVrTrustedExternalPath } from './vrPathBoundary.ts';
import { vrConfigPath, vrRootDir } from './vrPaths.ts';
import { enqueueVrProjectMutation } from './vrProjectMutationQueue.ts';
import { vrScopedLocalFileStorageService as files } from './vrScopedLocalFileStorageService.ts';

const account = setUpVrAccount();
const roots = () => join(account.userData, 'vr-accounts', 'v1');
const inRoot = (...names: string[]) => join(roots(), accountStorageKey(USERS[0]), ...names);

it('gives the folder of an account a stable name', () => {
  expect(accountStorageKey(USERS[0])).toBe('3c0d45da11f4dd55ebed2dabda7e753224c1ba04ec7ee1e2f3606f437e916688');
});

it.each([
  ['a file that does not exist yet', () => inRoot('vr-projects', 'new.json'), null],
  ['a link in the own folder', () => inRoot('link', 'secret.txt'), 'vr_account_storage_boundary_invalid'],
  ['a way out through dots', () => `${inRoot()}/../../../secret.txt`, 'vr_external_path_not_authorized'],
  ['another account', () => join(roots(), accountStorageKey(USERS[1]), 'a'), 'vr_account_storage_boundary_invalid'],
  ['tours of earlier releases', () => join(account.userData, 'vr-projects'), 'vr_account_storage_boundary_invalid'],
  ['a file that the user picked', () => join(account.userData, 'picked.jpg'), null],
  ['its neighbour', () => join(account.userData, 'secret.txt'), 'vr_external_path_not_authorized'],
])('access to %s', async (_case, path, code) => {
  mkdirSync(inRoot(), { recursive: true });
  symlinkSync(account.userData, inRoot('link'));
  for (const name of ['picked.jpg', 'secret.txt']) writeFileSync(join(account.userData, name), 'x');
  const access = runVrAccountOperation(async (context) => {
    await authorizeVrTrustedExternalPath(context, join(account.userData, 'picked.jpg'));
    await files.exists(path());
  });
  await (code ? expect(access).rejects.toMatchObject({ code }) : access);
});

it('refuses a file that was selected through a link', async () => {
  symlinkSync(account.userData, join(account.userData, 'link'));
  const pick = runVrAccountOperation((context) =>
    authorizeVrTrustedExternalPath(context, join(account.userData, 'link', 'a.jpg')),
  );
  await expect(pick).rejects.toMatchObject({ code: 'vr_external_path_unsafe' });
});

it('stops when the account changes, and also when the same user signs in again', async () => {
  const file = await runVrAccountOperation(() => vrConfigPath('vr_project_1'));
  const work = runVrAccountOperation(async () => {
    await files.writeFile(file, 'before');
    signIn();
    await files.writeFile(file, 'after');
  });
  await expect(work).rejects.toMatchObject({ code: 'vr_account_changed' });
  expect(await runVrAccountOperation(() => files.readFile(file, 'utf8'))).toBe('before');
});

it('runs queued work only for the account that queued it', async () => {
  const [started, queued] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const first = runVrAccountOperation(() =>
    enqueueVrProjectMutation(async () => {
      started.resolve();
      await queued.promise;
      signIn(USERS[1]);
    }),
  );
  await started.promise;
  const second = runVrAccountOperation(() => {
    const writing = enqueueVrProjectMutation(() => files.writeFile(vrConfigPath('vr_project_1'), ''));
    queued.resolve();
    return writing;
  });
  await expect(first).rejects.toMatchObject({ code: 'vr_account_changed' });
  await expect(second).rejects.toMatchObject({ code: 'vr_account_changed' });
  const third = runVrAccountOperation(() => enqueueVrProjectMutation(() => vrRootDir()));
  expect(await third).toBe(join(roots(), accountStorageKey(USERS[1])));
});

it('continues offline when the session could not be refreshed, but not without a session', async () => {
  authSessionProvider.markSessionUnavailable();
  expect(await runVrAccountOperation(() => requireVrAccountContext().fence.userId)).toBe(USERS[0]);
  authSessionProvider.clearCurrentSession();
  await expect(runVrAccountOperation(() => null)).rejects.toMatchObject({ code: 'vr_account_signed_out' });
});
