/** Compares an everyday start of the program with a plain browser that opens an empty local page. */
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import type { ControlledWindow, ControlMessage } from '../src/desktop/testControl.ts';
import { pause } from '../src/shared/async/pause.ts';
import { launchProgram, startLocalCloud, startProgram } from '../tests/support/program.ts';
import { makeBareProfile, openEmptyPage } from './emptyPage.ts';
import { type Measured, median } from './table.ts';

const ROUNDS = 5;
const LOOK_AGAIN_MS = 5;
/** The browser stores the compiled scripts of a page when it has loaded them for the second time, a moment later. */
const EARLIER_STARTS = 2;
/**
 * How long each earlier start stays open before it quits, which leaves time for storing the
 * scripts.
 */
const OPEN_MS = 4_000;

export async function measureStart(): Promise<Measured[]> {
  const cloud = await startLocalCloud();
  // Undefined for the first start. Each start then hands over the profile that it used, so the
  // second one and all measured rounds work with the same, already used profile.
  let profile: string | undefined;
  for (let start = 0; start < EARLIER_STARTS; start += 1) {
    const program = await startProgram({ cloud, ...(profile && { profile }) });
    await program.page('main');
    await pause(OPEN_MS);
    await program.quit();
    ({ profile } = program);
  }
  const bareProfile = makeBareProfile();
  // The result is ignored. This start only fills the new profile, so that the baseline isn't
  // measured on a first start either.
  await showEmptyPage(bareProfile);

  const rounds: { splash: number; usable: number; bare: number }[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    // The two run one after the other, because the second `await` begins only when the first value
    // is there.
    rounds.push({ bare: await showEmptyPage(bareProfile), ...(await showProgram(profile, cloud)) });
  }
  const bare = median(rounds.map((round) => round.bare));
  return [
    { what: 'splash is there', ours: median(rounds.map(({ splash }) => splash)), bare, unit: 'ms', goal: 1.5 },
    { what: 'first screen can be used', ours: median(rounds.map(({ usable }) => usable)), bare, unit: 'ms', goal: 1.6 },
  ];
}

/**
 * Both times count from just before the launch, so `usable` includes `splash`.
 */
async function showProgram(profile: string | undefined, cloud: Awaited<ReturnType<typeof startLocalCloud>>) {
  const start = performance.now();
  const { child, exited } = await launchProgram({ profile, cloud });
  // Asks again and again until a visible window has the wanted address. It has no time limit. The
  // result can be late by the pause between two questions plus the time for the answer.
  const seen = async (isWanted: (url: string) => boolean): Promise<number> => {
    for (;;) {
      const windows = await askForWindows(child);
      if (windows.some(({ url, visible }) => visible && isWanted(url))) return performance.now() - start;
    }
  };
  // Waits for the program's first message before asking anything. Otherwise `askForWindows` could
  // take that message for its answer.
  await once(child, 'message');
  const splash = await seen((url) => url.includes('/splash.html'));
  const usable = await seen((url) => url.includes('/index.html'));
  child.send({ id: 0, kind: 'quit' });
  // The profile is used again in the next round, so the process has to be gone first.
  await exited;
  return { splash, usable };
}

/**
 * Takes the next message as the answer, so only one question may be open at a time. Any message
 * without a list counts as no windows, and the caller simply asks again.
 */
async function askForWindows(child: ChildProcess): Promise<ControlledWindow[]> {
  await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
  child.send({ id: 1, kind: 'windows' });
  const [message] = (await once(child, 'message')) as [ControlMessage];
  return 'answer' in message && Array.isArray(message.answer) ? (message.answer as ControlledWindow[]) : [];
}

/** Returns the time from starting the process to the first frame. */
async function showEmptyPage(profileFolder: string): Promise<number> {
  const { close, drawnAfterMs } = await openEmptyPage(profileFolder);
  await close();
  return drawnAfterMs;
}
