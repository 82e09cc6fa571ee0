/**
 * Edits all kinds of documents while programs, browsers and the cloud are killed and answers are lost. Afterwards, a
 * new computer must find everything that was shown as saved, exactly once.
 */
import { chmod, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { inviteToBoard } from '../pageActions.ts';
import { carryWork } from './carrying.ts';
import { type SoakComputer, startComputer } from './computer.ts';
import { planStep, type Step } from './plan.ts';
import { prepareWorks, type Works } from './prepare.ts';
import { type SoakCloud, startSoakCloud } from './soakCloud.ts';
import { boardWork, openBoard } from './works.ts';

const ACCOUNTS = ['mina', 'jun'] as const;
/** Long enough for a step with several faults on a busy computer. */
const STEP_LIMIT_MS = 180_000;
/**
 * If the window was killed, the step can't finish. It only gets a short time, because it may have been saved before.
 */
const CUT_OFF_LIMIT_MS = 2_000;

interface Entry {
  account: string;
  mark: string;
  kind: string;
  isSaved: boolean;
}

export interface SoakReport {
  steps: number;
  saved: number;
  faults: Record<'requests' | 'program' | 'browser' | 'cloud', number>;
  /** Descriptions of the problems, each with the mark of its entry. */
  problems: string[];
}

export interface SoakOptions {
  seed: string;
  /** The number of steps per computer before a new computer checks the result. */
  stepsInRound: number;
  rounds: number;
  /** No round starts after this time. */
  endAt?: number;
  log?: (line: string) => void;
}

export async function runSoak({
  seed,
  stepsInRound,
  rounds,
  endAt = Infinity,
  log = () => {},
}: SoakOptions): Promise<SoakReport> {
  const folder = await mkdtemp(join(tmpdir(), 'tarvexbrd-soak-'));
  // If the run was started as root, the browser runs as another user, who must be able to read the files.
  await chmod(folder, 0o755);
  const cloud = await startSoakCloud();
  const report: SoakReport = {
    steps: 0,
    saved: 0,
    faults: { requests: 0, program: 0, browser: 0, cloud: 0 },
    problems: [],
  };
  const entries: Entry[] = [];
  const desks = await prepareDesks(cloud, folder);
  log('prepared');

  async function work({ computer, userId, works }: Desk, number: number): Promise<void> {
    const step = planStep({ seed, account: computer.account, number, kinds: Object.keys(works) });
    const { account } = computer;
    const entry = { account, mark: `[${account}-${number}]`, kind: step.kind, isSaved: false };
    entries.push(entry);
    report.steps += 1;
    const start = Date.now();
    const outcome = await carryOut(cloud, computer, works, step, entry);
    if (step.accident) report.faults[step.accident.victim] += 1;
    log(
      `${entry.mark} ${step.kind}: ${outcome}${step.accident ? `, ${step.accident.victim} killed` : ''}, ${Date.now() - start} ms`,
    );
    if (outcome === 'saved' && !computer.isDead()) {
      const questions = await openQuestions(computer).catch(() => []);
      if (questions.length > 0)
        report.problems.push(`${entry.mark} ${step.kind} needs its user: ${questions.join(' / ')}`);
    }
    if (outcome === 'stuck') {
      report.problems.push(
        `${entry.mark} ${step.kind} was never shown as saved: ${await takeScreenshots(computer, seed, number)}`,
      );
    }
    if (outcome === 'stuck' || (step.accident && step.accident.victim !== 'cloud')) {
      await computer.kill();
      await expireLeases(cloud, userId);
      await computer.restart();
    }
  }

  /** Signs in on a new computer and checks that all saved entries exist exactly once. */
  async function check({ computer: { account }, works }: Desk, when: string): Promise<void> {
    const fresh = await startComputer(cloud, account);
    await fresh.signIn();
    for (const [kind, { read }] of Object.entries(works)) {
      const texts = await read(fresh.program).catch((error: Error) => {
        report.problems.push(`${kind} of ${account} ${when}: ${error.message}`);
        return null;
      });
      if (!texts) continue;
      for (const { mark, isSaved } of entries.filter((entry) => entry.kind === kind && entry.account === account)) {
        const count = texts.filter((text) => text.includes(mark)).length;
        if (count > 1) report.problems.push(`${mark} ${kind}: there ${count} times ${when}`);
        if (count === 0 && isSaved) report.problems.push(`${mark} ${kind}: missing ${when}`);
      }
    }
    await fresh.quit();
  }

  for (let round = 0; round < rounds && Date.now() < endAt; round += 1) {
    await Promise.all(
      desks.map(async (desk) => {
        for (let step = 0; step < stepsInRound; step += 1) await work(desk, round * stepsInRound + step);
      }),
    );
    await cloud.clearFaults();
    report.faults.requests = cloud.struck();
    // Close all documents and quit normally, so that all pending changes are sent.
    await Promise.all(
      desks.map(async ({ computer, works }) => {
        for (const { putAway } of Object.values(works)) await putAway?.(computer);
        await computer.quit();
      }),
    );
    await Promise.all(desks.map((desk) => check(desk, `after round ${round + 1}`)));
    await Promise.all(desks.map(({ computer }) => computer.restart()));
    report.saved = entries.filter(({ isSaved }) => isSaved).length;
    log(JSON.stringify(report));
  }
  for (const { computer } of desks) await computer.kill();
  await cloud.stop();
  await rm(folder, { recursive: true });
  return report;
}

interface Desk {
  computer: SoakComputer;
  userId: string;
  works: Works;
}

async function prepareDesks(cloud: SoakCloud, folder: string): Promise<Desk[]> {
  const desks = await Promise.all(
    ACCOUNTS.map(async (account) => {
      const computer = await startComputer(cloud, account);
      return { computer, ...(await prepareWorks(cloud, computer, folder)) };
    }),
  );
  const [mina, jun] = desks;
  if (!mina || !jun) return desks;
  const [board, other] = await Promise.all([mina.computer.page(), jun.computer.page()]);
  // The boards were created through the server, so the window has to reload to show them.
  await board.reload();
  await openBoard(board, mina.togetherId);
  await other.evaluate(() => location.assign('#/home'));
  await inviteToBoard(board, other, { account: 'jun' });
  return desks.map(({ draftId, ...desk }) => ({
    ...desk,
    works: {
      ...desk.works,
      'shared board': boardWork(mina.togetherId),
      'text cut to the shared board': carryWork('x', { from: draftId, to: mina.togetherId }),
    },
  }));
}

async function carryOut(
  cloud: SoakCloud,
  computer: SoakComputer,
  works: Works,
  { kind, faults, accident }: Step,
  entry: Entry,
): Promise<'saved' | 'interrupted' | 'stuck'> {
  for (const fault of faults) await cloud.fault(fault);
  const adding = works[kind]?.add(computer, entry.mark).then(
    () => {
      entry.isSaved = true;
    },
    (error: unknown) => {
      if (!accident || accident.victim === 'cloud') console.error(entry.mark, error);
    },
  );
  if (accident) {
    await wait(accident.afterMs);
    if (accident.victim === 'cloud') await cloud.kill();
    else if (accident.victim === 'browser') await computer.killBrowser();
    else await computer.kill();
  }
  const isCutOff = accident !== null && accident.victim !== 'cloud';
  await Promise.race([adding, wait(isCutOff ? CUT_OFF_LIMIT_MS : STEP_LIMIT_MS)]);
  if (entry.isSaved) return 'saved';
  return isCutOff ? 'interrupted' : 'stuck';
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

/** Returns the conflicts and errors that the windows show. */
async function openQuestions({ program }: SoakComputer): Promise<string[]> {
  const pages = (await program.page('main')).context().pages();
  const texts = await Promise.all(pages.map((page) => page.getByRole('alert').allInnerTexts()));
  return texts.flat();
}

/** Ends the leases of a program that was killed. Otherwise it would take up to a minute until they expire. */
async function expireLeases(cloud: SoakCloud, userId: string): Promise<void> {
  await cloud.sql('update api.edit_leases set expires_at = now() where user_id = $1', [userId]);
}
