/** Two computers of one user change the same boards at random, with kills, lost responses and offline periods. */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { CloudControl, Fault } from '../cloud/contract.ts';
import { startCloud } from '../cloud/start.ts';
import { connect } from '../src/main/db/localDatabase.ts';
import { createProjectCatalogRepository } from '../src/main/services/project/writes/projectCatalog.ts';
import { type Change, FOLDERS, type Work } from './support/boardChanges.ts';
import { pickFrom, seededRandom } from './support/seededRandom.ts';
import { connectToCloud, signInAs } from './support/signedInAccount.ts';

/**
 * The same seed gives the same sequence of random numbers. The processes run side by side, though,
 * so timing can still make two runs differ.
 */
const SEED = process.env.TEST_SEED ?? 'boards';
/**
 * Changes and kills are counted per computer: each makes 500 changes in three processes, two of
 * which are killed.
 */
const CHANGES = 500;
const KILLS = 2;
const EMAIL = 'mina@example.com';
/**
 * The type requires at least one entry, so there is always a fault to pick. A dropped answer
 * leaves open whether the change was stored, while a refused request never takes effect.
 */
const FAULTS: [Fault, ...Fault[]] = [
  { path: '/rest/v1/rpc/', effect: 'drop-answer', times: 2 },
  { path: '/rest/v1/rpc/', effect: 'refuse', times: 2 },
  { path: '/rest/v1/', method: 'GET', effect: 'status', status: 500, body: { message: 'broken' }, times: 2 },
  { path: '/api/', effect: 'drop-answer', times: 1 },
];

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'two-computers-'));
const random = seededRandom(SEED);
/**
 * Keyed by marker, so a later report about a change replaces the earlier one. A change without an
 * outcome was reported, but its result never was.
 */
const changes = new Map<string, Change>();
let cloud: CloudControl;

beforeAll(async () => {
  cloud = await startCloud({ folder: path.join(folder, 'cloud') });
  connectToCloud(cloud, path.join(folder, 'data'));
  // Leases have a similar test of their own, and would take most of the time here.
  process.env.PROJECT_WRITE_LEASE_ENABLED = '0';
  const expectedUserId = (await signInAs(cloud, EMAIL)).user.id;
  const { createProjectCatalogEntry } = createProjectCatalogRepository();
  for (const [index, projectId] of FOLDERS.entries()) {
    await createProjectCatalogEntry({ expectedUserId, projectId, name: index ? projectId : '__default__' });
  }
  await cloud.sql('create table every_name (name text)');
  // A rename overwrites the previous name, so this trigger logs the name after every update. It
  // runs with the rights of its owner, so the user who renames needs none on the log table.
  await cloud.sql(`create function note_name() returns trigger language plpgsql security definer as
    $$ begin insert into public.every_name values (new.name); return null; end $$`);
  await cloud.sql('create trigger note_name after update on boards for each row execute function note_name()');
});
afterAll(async () => {
  await cloud.stop();
  fs.rmSync(folder, { recursive: true });
});

it('leaves both computers with the state of the server, all confirmed changes and no refused ones', async () => {
  const work = new AbortController();
  const trouble = injectFaults(work.signal);
  const computers = await Promise.all([runComputer('one'), runComputer('two')]);
  // The order matters: the loop must have ended before the faults are cleared, or it could set
  // another one afterwards.
  work.abort();
  await trouble;
  await cloud.clearFaults();
  // Each computer has missed the last changes of the other.
  for (const { child } of computers) child.send('look');
  await Promise.all(computers.map(({ ended }) => ended));

  const rows = 'SELECT id, project_id, name, node_count, revision FROM boards';
  // Deleted boards are left out here but not in the query below, so they must be gone from the
  // local tables.
  const atServer = await cloud.sql(`${rows} WHERE deleted_at IS NULL ORDER BY id`);
  for (const name of ['one', 'two']) {
    const database = connect(path.join(folder, name, 'tarvexboard/tarvex.db'));
    expect(database.query(`${rows} ORDER BY id`), `computer ${name}`).toEqual(atServer);
  }

  // Names are replaced, so their log is checked. Each board body contains all earlier changes: if one is missing, an
  // older body has overwritten it.
  const names = new Set((await cloud.sql<{ name: string }>('select name from every_name')).map(({ name }) => name));
  const bodies = await cloud.sql<{ id: string; body: string }>(
    'select board_id as id, nodes_json::text as body from board_canvases',
  );
  // The quotes keep "one-1" from being found in "one-12". Creations and saves are looked up in the
  // body of their own board.
  const isThere = ({ kind, boardId, marker }: Change) =>
    kind === 'rename'
      ? names.has(marker)
      : bodies.some(({ id, body }) => id === boardId && body.includes(`"${marker}"`));
  const told = [...changes.values()].filter(({ kind }) => ['create', 'rename', 'save'].includes(kind));
  // A confirmed change must be there, and a refused or merely local one must not. With an unknown
  // or missing outcome, either is right.
  const isWrong = (change: Change) =>
    isThere(change) ? ['refused', 'local'].includes(change.outcome ?? '') : change.outcome === 'done';
  expect(told.filter(isWrong)).toEqual([]);
  // Every outcome has to occur at least once. Otherwise the run was too quiet to prove anything.
  expect(new Set(told.map(({ outcome }) => outcome))).toEqual(
    new Set(['done', 'refused', 'local', 'unknown', undefined]),
  );
});

async function injectFaults(signal: AbortSignal): Promise<void> {
  while (!signal.aborted) {
    await cloud.fault(pickFrom(FAULTS, random));
    await wait(100 + random() * 400);
  }
}

interface Computer {
  child: ChildProcess;
  /** Resolves when the process has ended and all its messages were read. */
  ended: Promise<unknown>;
}

/** Runs the work in processes that are killed and replaced several times. Returns the last process. */
async function runComputer(name: string): Promise<Computer> {
  const numbers = () => [...changes.keys()].filter((marker) => marker.startsWith(`${name}-`)).map(numberOf);
  const start = () => startComputer(name);
  // Starting a process takes longer than making a hundred changes, so all of them are started in advance.
  const [last, ...killed] = [start(), ...Array.from({ length: KILLS }, start)] as const;
  const assignWork = ({ child }: Computer) => {
    const done = numbers();
    // Continues after the highest reported number. If 0 to 169 were reported, the next process
    // starts at 170 and makes 330 changes. With none reported, it starts at 0.
    child.send({ first: Math.max(-1, ...done) + 1, count: CHANGES - done.length } satisfies Work);
    return done.length;
  };
  for (const computer of killed) {
    // With 170 changes done and a random value of 0.5, the limit is about 253.3, so the process is
    // killed once 254 are reported.
    const diesAfter = assignWork(computer) + random() * (CHANGES / (KILLS + 1));
    computer.child.stdout?.on('data', () => numbers().length > diesAfter && computer.child.kill('SIGKILL'));
    // Also waits for the remaining output. Otherwise the next process could be given numbers that
    // were already used.
    await computer.ended;
  }
  assignWork(last);
  // The last process reports that its work is done and stays alive, because the test still sends
  // it "look".
  await once(last.child, 'message');
  return last;
}

function numberOf(marker: string): number {
  return Number(marker.split('-')[1]);
}

function startComputer(name: string): Computer {
  // All processes of one computer share this folder, so a new one finds what the killed one left
  // behind.
  const data = path.join(folder, name);
  fs.mkdirSync(data, { recursive: true });
  const script = path.join(import.meta.dirname, 'support/projectComputer.ts');
  // Changes are reported on stdout, while work and the final message use the IPC channel.
  const child = fork(script, [data, EMAIL, name], { stdio: ['ignore', 'pipe', 'inherit', 'ipc'] });
  const lines = createInterface({ input: child.stdout! });
  lines.on('line', (line) => {
    const change: Change = JSON.parse(line);
    changes.set(change.marker, change);
  });
  return { child, ended: Promise.all([once(child, 'close'), once(lines, 'close')]) };
}
