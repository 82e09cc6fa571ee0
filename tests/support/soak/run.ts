/**
 * Edits all kinds of boards and documents while programs, browsers and the cloud are killed, answers are lost and the
 * disk is full. After each round, both screens must show what the server has stored, and a new computer must find
 * everything that was shown as saved, exactly once.
 */
import { chmod, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { changeAccount } from './accounts.ts';
import { findDifferences } from './comparison.ts';
import { type SoakComputer, startComputer } from './computer.ts';
import { describeStep, planStep, type Step, type Victim } from './plan.ts';
import { type Desk, prepareDesks } from './prepare.ts';
import { type SoakCloud, startSoakCloud } from './soakCloud.ts';
import { clickIfShown, undoneTextOf } from './works.ts';

/** Long enough for a step with several faults on a busy computer. */
const STEP_LIMIT_MS = 180_000;
/**
 * If the window was killed, the step can't finish. It only gets a short time, because it may have been saved before.
 */
const CUT_OFF_LIMIT_MS = 2_000;
const FULL_DISK_MS = 6_000;
/** An open tour checks the connection every 30 seconds. */
const OFFLINE_MESSAGE_MS = 90_000;
/** The number of steps that a problem's description shows before and after the step itself. */
const STEPS_AROUND = 2;

interface Entry {
  account: string;
  number: number;
  mark: string;
  kind: string;
  isSaved: boolean;
  /** What happened in this step, for the description of a problem. */
  story: string;
}

export interface SoakReport {
  rounds: number;
  steps: number;
  saved: number;
  faults: Record<'requests' | Victim, number>;
  /** Each problem is followed by the steps around it. */
  problems: string[];
}

export interface SoakOptions {
  seed: string;
  /** The number of steps per computer before the result is checked. */
  stepsInRound: number;
  rounds: number;
  /** The kinds of work. Without documents, the preparation is much shorter. */
  kinds?: readonly string[];
  /** No round starts after this time. */
  endAt?: number;
  log?: (line: string) => void;
}

export async function runSoak({
  seed,
  stepsInRound,
  rounds,
  kinds,
  endAt = Infinity,
  log = () => {},
}: SoakOptions): Promise<SoakReport> {
  const folder = await mkdtemp(join(tmpdir(), 'tarvexbrd-soak-'));
  // If the run was started as root, the browser runs as another user, who must be able to read the files.
  await chmod(folder, 0o755);
  const cloud = await startSoakCloud();
  const report: SoakReport = {
    rounds: 0,
    steps: 0,
    saved: 0,
    faults: { requests: 0, program: 0, browser: 0, cloud: 0, disk: 0 },
    problems: [],
  };
  const entries: Entry[] = [];
  const desks = await prepareDesks(cloud, folder, { kinds });
  log('prepared');

  async function work({ computer, userId, works }: Desk, number: number): Promise<void> {
    const { account } = computer;
    const step = planStep({ seed, account, number, kinds: Object.keys(works) });
    const entry = { account, number, mark: `[${account}-${number}]`, kind: step.kind, isSaved: false, story: '' };
    entries.push(entry);
    report.steps += 1;
    const start = Date.now();
    const outcome = await carryOut(cloud, { computer, works }, step, entry);
    if (step.accident) report.faults[step.accident.victim] += 1;
    entry.story = `${entry.mark} ${step.kind}: ${outcome} after ${Date.now() - start} ms. ${describeStep(step)}`;
    log(entry.story);
    if (outcome === 'saved' && !computer.isDead() && step.accident?.victim !== 'disk') {
      const questions = await openQuestions(computer).catch(() => []);
      if (questions.length > 0) addProblem(`needs its user: ${questions.join(' / ')}`, entry);
    }
    if (outcome === 'stuck') {
      addProblem(`was never shown as saved: ${await takeScreenshots(computer, seed, number)}`, entry);
    }
    if (outcome === 'stuck' || endsWindow(step)) {
      await computer.kill();
      await expireLeases(cloud, userId);
      await computer.restart();
    }
  }

  function addProblem(problem: string, { account, number, mark, kind }: Entry): void {
    const around = entries.filter((one) => one.account === account && Math.abs(one.number - number) <= STEPS_AROUND);
    noteProblem(`${mark} ${kind} ${problem}`, ...around.map(({ story }) => story));
  }

  function noteProblem(problem: string, ...details: string[]): void {
    report.problems.push([problem, ...details].join('\n  '));
    log(`PROBLEM: ${report.problems.at(-1)}`);
  }

  /** Signs in on a new computer and checks that all saved entries exist exactly once. */
  async function check({ computer: { account }, works }: Desk): Promise<void> {
    const when = `after round ${report.rounds}`;
    const fresh = await startComputer(cloud, account);
    await fresh.signIn();
    for (const [kind, { read }] of Object.entries(works)) {
      const texts = await read(fresh.program).catch((error: Error) => {
        noteProblem(`${kind} of ${account} ${when}: ${error.message}`);
        return null;
      });
      if (!texts) continue;
      const textsWith = (text: string) => texts.filter((one) => one.includes(text));
      const countOf = (text: string) => textsWith(text).length;
      for (const entry of entries.filter((one) => one.kind === kind && one.account === account)) {
        const count = countOf(entry.mark);
        // The texts show whether it was copied twice, or written into another one.
        if (count > 1) addProblem(`is there ${count} times ${when}: ${textsWith(entry.mark).join(' | ')}`, entry);
        if (count === 0 && entry.isSaved) addProblem(`is missing ${when}`, entry);
        if (entry.isSaved && countOf(undoneTextOf(entry.mark)) > 0) addProblem(`was not undone ${when}`, entry);
      }
    }
    await fresh.quit();
    await fresh.discard();
  }

  while (report.rounds < rounds && Date.now() < endAt) {
    await Promise.all(
      desks.map(async (desk) => {
        for (let step = 0; step < stepsInRound; step += 1) await work(desk, report.rounds * stepsInRound + step);
      }),
    );
    report.rounds += 1;
    await cloud.clearFaults();
    report.faults.requests = cloud.struck();
    const computers = desks.map(({ computer }) => computer);
    await Promise.all(computers.map(async (computer) => changeAccount(await computer.page(), computer.account)));
    for (const boardId of desks[0]?.commonBoards ?? []) {
      const differences = await findDifferences(cloud, computers, boardId);
      if (differences.length > 0) noteProblem(`The screens differ after round ${report.rounds}:`, ...differences);
    }
    // Close all documents and quit normally, so that all pending changes are sent.
    await Promise.all(
      desks.map(async ({ computer, works }) => {
        for (const { putAway } of Object.values(works)) await putAway?.(computer);
        await computer.quit();
      }),
    );
    await Promise.all(desks.map(check));
    await Promise.all(computers.map((computer) => computer.restart()));
    report.saved = entries.filter(({ isSaved }) => isSaved).length;
    log(JSON.stringify({ ...report, problems: report.problems.length }));
  }
  for (const { computer } of desks) await computer.discard();
  await cloud.stop();
  await rm(folder, { recursive: true });
  return report;
}

/** Without its window, a step can't finish. */
const endsWindow = ({ accident }: Step) => accident?.victim === 'program' || accident?.victim === 'browser';

async function carryOut(
  cloud: SoakCloud,
  { computer, works }: Pick<Desk, 'computer' | 'works'>,
  step: Step,
  entry: Entry,
): Promise<'saved' | 'interrupted' | 'stuck'> {
  for (const fault of step.faults) await cloud.fault(fault);
  const add = async () => {
    // The program may have been killed while somebody else was signed in.
    await changeAccount(await computer.page(), computer.account);
    await works[step.kind]?.add(computer, entry.mark);
    entry.isSaved = true;
  };
  const adding = add().catch((error: unknown) => {
    if (!endsWindow(step)) console.error(entry.mark, error);
  });
  if (step.accident) {
    await wait(step.accident.afterMs);
    await cause(step.accident.victim, { cloud, computer });
  }
  await Promise.race([adding, wait(endsWindow(step) ? CUT_OFF_LIMIT_MS : STEP_LIMIT_MS)]);
  if (entry.isSaved) return 'saved';
  return endsWindow(step) ? 'interrupted' : 'stuck';
}

async function cause(victim: Victim, { cloud, computer }: { cloud: SoakCloud; computer: SoakComputer }): Promise<void> {
  if (victim === 'cloud') return cloud.kill();
  if (victim === 'browser') return computer.killBrowser();
  if (victim === 'program') return computer.kill();
  await computer.fillDisk();
  await wait(FULL_DISK_MS);
  await computer.emptyDisk();
}

/** Takes a screenshot of every window. Returns the paths of the files. */
async function takeScreenshots({ account, program }: SoakComputer, seed: string, number: number): Promise<string> {
  const pages = (await program.page('main')).context().pages();
  const files = pages.map(async (page, index) => {
    const path = join(tmpdir(), `soak-${seed}-${account}-${number}-${index}.png`);
    await page.screenshot({ path }).catch(() => {});
    return path;
  });
  return (await Promise.all(files)).join(', ');
}

/** Returns the conflicts and errors that the windows show. Messages about the connection disappear by themselves. */
async function openQuestions({ program }: SoakComputer): Promise<string[]> {
  const pages = (await program.page('main')).context().pages();
  for (const endAt = Date.now() + OFFLINE_MESSAGE_MS; ; await wait(1_000)) {
    const alerts = pages.map((page) => page.getByRole('alert'));
    const texts = await Promise.all(alerts.map((alert) => alert.allInnerTexts()));
    if (texts.flat().length === 0 || Date.now() > endAt) return texts.flat();
    // Lists that could not be loaded only have this button.
    const failedLists = alerts.map((alert) => alert.filter({ hasText: '불러오지 못했어요' }));
    await Promise.all(failedLists.map((list) => clickIfShown(list.getByRole('button', { name: '다시 시도' }).first())));
  }
}

/** Ends the leases of a program that was killed. Otherwise it would take up to a minute until they expire. */
async function expireLeases(cloud: SoakCloud, userId: string): Promise<void> {
  await cloud.sql('update api.edit_leases set expires_at = now() where user_id = $1', [userId]);
}
