/** Signs in to a running cloud with the services of the main process, which run in the test process. */
import type { CloudControl } from '../../cloud/contract.ts';
import { FULL_PRODUCT } from '../../scripts/fullProduct.ts';
import { authRepository } from '../../src/main/supabase/auth/authRepository.ts';
import { type AuthSession, authSessionProvider } from '../../src/main/supabase/auth/authSessionProvider.ts';
import { bindAppPaths } from '../../src/main/utils/appPaths.ts';

export const TEST_PASSWORD = 'correct horse';

export function connectToCloud(cloud: Pick<CloudControl, 'environment'>, userDataFolder: string): void {
  Object.assign(process.env, FULL_PRODUCT, cloud.environment);
  bindAppPaths({ userDataFolder, packaged: false, platform: process.platform });
}

/** Signs in. Creates and confirms the account first if it doesn't exist. */
export async function signInAs(cloud: CloudControl, email: string): Promise<AuthSession> {
  const [known] = await cloud.sql('select 1 from auth.users where email = $1', [email]);
  if (!known) {
    await authRepository.signUpWithEmail({ email, password: TEST_PASSWORD });
    const [mail] = await cloud.sql<{ link: string }>(
      'select link from local_cloud.outbox where to_address = $1 order by id desc limit 1',
      [email],
    );
    await fetch(mail?.link ?? '', { redirect: 'manual' });
  }
  const { data } = await authRepository.signInWithPassword({ email, password: TEST_PASSWORD });
  if (!data.session) throw new Error(`${email} could not sign in.`);
  authSessionProvider.beginSessionIncarnation(data.session);
  return data.session;
}
