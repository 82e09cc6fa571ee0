import { afterAll, beforeAll, expect, test } from 'vitest';
import { startForTest, type TestBackEnd } from './testing.ts';

let cloud: TestBackEnd;
beforeAll(async () => {
  cloud = await startForTest();
});
afterAll(() => cloud.stop());

test('lets an account read and rename only itself', async () => {
  const [mina, other] = [await cloud.signUp('mina@example.com'), await cloud.signUp('other@example.com')];
  const profiles = mina.client.from('profiles');
  expect((await profiles.select('id, display_name')).data).toEqual([
    { id: mina.userId, display_name: 'mina@example.com' },
  ]);
  const rename = (id: string, display_name: string | null) =>
    profiles.update({ display_name }).eq('id', id).select('id, display_name').maybeSingle();
  expect((await rename(mina.userId, '미나')).data).toEqual({ id: mina.userId, display_name: '미나' });
  expect((await rename(mina.userId, null)).data).toEqual({ id: mina.userId, display_name: null });
  expect(await rename(other.userId, 'x'), 'no row, so no false success').toMatchObject({ data: null, error: null });
  expect((await rename(mina.userId, 'x'.repeat(121))).error?.code).toBe('23514');
  expect((await mina.client.rpc('sync_own_social_profile')).error?.message).toBe('social_identity_not_found');
  expect((await cloud.client().rpc('sync_own_social_profile')).error?.code).toBe('42501');
});

test('uses the name from the social sign-in on request', async () => {
  const client = cloud.client();
  const { data } = await client.auth.signInWithOAuth({ provider: 'kakao', options: { skipBrowserRedirect: true } });
  const state = /name="state" value="([^"]+)"/.exec(await (await fetch(cloud.withPass(data.url!))).text())![1]!;
  const tokens = await cloud.follow(`${cloud.address}/auth/v1/callback`, {
    state,
    email: 'k@example.com',
    name: '카카오',
  });
  await client.auth.setSession({ access_token: tokens.access_token!, refresh_token: tokens.refresh_token! });
  expect((await client.rpc('sync_own_social_profile')).data).toEqual([
    { display_name: '카카오', avatar_source_url: null },
  ]);
});

test('starts the survey once, accepts answers while it runs, and hides them from others', async () => {
  const [mina, other] = [await cloud.signUp('survey@example.com'), await cloud.signUp('nosy@example.com')];
  const columns = 'status, last_step, role, team_size, goals, source';
  const start = {
    user_id: mina.userId,
    survey_version: 1,
    status: 'in_progress',
    last_step: 0,
    role: null,
    team_size: null,
    goals: [],
    source: null,
  };
  const surveys = (client = mina.client) => client.from('account_signup_surveys');
  expect((await surveys().insert(start).select(columns).maybeSingle()).data).toMatchObject({
    status: 'in_progress',
    goals: [],
  });
  expect((await surveys().insert(start).select(columns).maybeSingle()).error?.code).toBe('23505');
  const answers = {
    status: 'completed',
    role: 'architecture',
    goals: ['ai_video', 'vr_publishing'],
    updated_at: new Date().toISOString(),
  };
  const save = () =>
    surveys().update(answers).eq('user_id', mina.userId).eq('status', 'in_progress').select(columns).maybeSingle();
  expect((await save()).data).toMatchObject({ status: 'completed', goals: ['ai_video', 'vr_publishing'] });
  expect((await save()).data, 'a late save changes nothing').toBeNull();
  expect((await surveys().update({ role: 'Not an id!' }).eq('user_id', mina.userId)).error?.code).toBe('23514');
  expect((await surveys(other.client).select()).data).toEqual([]);
  expect((await surveys(other.client).insert({ ...start, user_id: mina.userId })).error?.code).toBe('42501');
});
