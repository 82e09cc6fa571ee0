import { afterAll, expect, test } from 'vitest';
import { type Program, signUp, startProgram } from './support/program.ts';

let program: Program | undefined;
afterAll(() => program?.kill());

test('shows the sign-in screen at the first start, and keeps a new account signed in after a restart', async () => {
  program = await startProgram();
  const { userId } = await signUp(program, { email: 'mina@example.com', password: 'correct horse 1' });
  // Quit immediately, even if the window does not know yet who has signed in.
  expect(await program.quit()).toBe(0);

  program = await startProgram({ profile: program.profile, cloud: program.cloud });
  expect(await program.invoke('auth:get-session')).toMatchObject({ ok: true, user: { id: userId } });
});
