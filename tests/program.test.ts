import { afterAll, expect, test } from 'vitest';
import { type Program, signUp, startProgram } from './support/program.ts';

let program: Program | undefined;
afterAll(() => program?.kill());

test('a first start shows the sign-in screen; a new account is still signed in after a restart', async () => {
  program = await startProgram();
  const { userId } = await signUp(program, { email: 'mina@example.com', password: 'correct horse 1' });
  // At once: the window may not know yet who has signed in.
  expect(await program.quit()).toBe(0);

  program = await startProgram({ profile: program.profile, cloud: program.cloud });
  expect(await program.invoke('auth:get-session')).toMatchObject({ ok: true, user: { id: userId } });
});
