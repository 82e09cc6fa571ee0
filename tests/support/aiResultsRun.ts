/**
 * Starts AI jobs of every kind on private, shared and team boards, and then interrupts the program while their results
 * arrive. Afterwards, each result must be on its board and in the history exactly once.
 */
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { BOARD_KINDS, type BoardKind, findProblems, type StartedBoard, startAllJobs } from './aiResults.ts';
import { button, signOut } from './pageActions.ts';
import { type LocalCloud, type Program, signIn, signUp, startLocalCloud, startProgram } from './program.ts';
import { pickFrom, seededRandom } from './seededRandom.ts';

const ACCOUNT = { email: 'mina@example.com', password: 'correct horse 1' };
/** Jobs end during the interruptions. */
const JOB_SECONDS = '3';
const LONGEST_PAUSE_MS = 6_000;
const ARRIVAL_LIMIT_MS = 180_000;

interface Desk {
  cloud: LocalCloud;
  program: Program;
}

/** After each of them, the account is signed in. */
const INTERRUPTIONS: readonly [Interruption, ...Interruption[]] = [
  ['kill', kill],
  ['other computer', changeComputer],
  ['sign-out', signOutAndIn],
  ['cut and paste', cutAndPastePhoto],
];
type Interruption = readonly [name: string, run: (desk: Desk) => Promise<void>];

export interface AiResultsOptions {
  seed: string;
  rounds: number;
  kinds?: readonly BoardKind[];
  /** No round starts after this time. */
  endAt?: number;
  log?: (line: string) => void;
}

/** Returns a description of each lost or duplicated result. */
export async function runAiResults(options: AiResultsOptions): Promise<string[]> {
  const { seed, rounds, kinds = BOARD_KINDS, endAt = Infinity, log = () => {} } = options;
  const chance = seededRandom(seed);
  const cloud = await startLocalCloud({ TARVEXBRD_AI_JOB_SECONDS: JOB_SECONDS });
  const desk: Desk = { cloud, program: await startProgram({ cloud }) };
  const problems: string[] = [];
  try {
    const { userId } = await signUp(desk.program, ACCOUNT);
    for (let round = 1; round <= rounds && Date.now() < endAt; round += 1) {
      for (const kind of kinds) {
        const interruption = pickFrom(INTERRUPTIONS, chance);
        const pauseMs = Math.round(chance() * LONGEST_PAUSE_MS);
        const name = `${kind} ${round}, ${interruption[0]} after ${pauseMs} ms`;
        const found = await interruptArrival(desk, { userId, kind, interruption, pauseMs }).catch(
          async (error: Error) => [`${error.message}\n${await takeScreenshot(desk, seed, round)}`],
        );
        log(`${name}: ${found.join(', ') || 'all results arrived once'}`);
        problems.push(...found.map((problem) => `${name}: ${problem}`));
      }
    }
  } finally {
    await desk.program.kill();
    await cloud.stop();
  }
  return problems;
}

interface Arrival {
  userId: string;
  kind: BoardKind;
  interruption: Interruption;
  pauseMs: number;
}

async function interruptArrival(desk: Desk, { userId, kind, interruption, pauseMs }: Arrival): Promise<string[]> {
  const board = await startAllJobs({ program: desk.program, userId }, kind);
  await openBoard(desk, board);
  await wait(pauseMs);
  const [, interrupt] = interruption;
  await interrupt(desk);
  await openBoard(desk, board);
  return problemsOf(desk, board);
}

async function takeScreenshot({ program }: Desk, seed: string, round: number): Promise<string> {
  const path = join(tmpdir(), `ai-results-${seed}-${round}.png`);
  const page = await program.page('main');
  return page.screenshot({ path }).then(
    () => path,
    () => 'no screenshot',
  );
}

/** Waits until all results have arrived, and returns the problems that remain. */
async function problemsOf({ cloud }: Desk, board: StartedBoard): Promise<string[]> {
  const endAt = Date.now() + ARRIVAL_LIMIT_MS;
  for (;;) {
    const problems = await findProblems(cloud, board);
    if (problems.length === 0 || Date.now() > endAt) return problems;
    await wait(1_000);
  }
}

async function openBoard({ program }: Desk, { boardId }: StartedBoard): Promise<void> {
  const page = await program.page('main');
  await page.getByRole('banner').first().waitFor();
  // The program has not listed the new board yet.
  await page.evaluate((id) => {
    location.assign(`#/board?id=${id}`);
    location.reload();
  }, boardId);
  await button(page, '텍스트').waitFor();
}

async function kill(desk: Desk): Promise<void> {
  await desk.program.kill();
  desk.program = await startProgram({ cloud: desk.cloud, profile: desk.program.profile });
}

async function changeComputer(desk: Desk): Promise<void> {
  await desk.program.kill();
  desk.program = await startProgram({ cloud: desk.cloud });
  await signIn(desk.program, ACCOUNT);
}

async function signOutAndIn({ program }: Desk): Promise<void> {
  await signOut(program);
  await signIn(program, ACCOUNT);
}

async function cutAndPastePhoto({ program }: Desk): Promise<void> {
  const page = await program.page('main');
  // The photo is the first item. The others are placeholders, which can't be cut.
  await page.locator('.react-flow__node').first().click({ force: true });
  await page.keyboard.press('Control+x');
  await wait(LONGEST_PAUSE_MS / 2);
  await page.keyboard.press('Control+v');
  await wait(LONGEST_PAUSE_MS / 2);
}
