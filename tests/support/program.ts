/**
 * Starts the real program and controls it from outside, as a user would: its windows, files and dialogs, and the
 * requests to the cloud.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { type Browser, chromium, type Page } from 'playwright-core';
import type { CloudControl, Fault, LoggedRequest, RequestFilter } from '../../cloud/contract.ts';
import { startCloud } from '../../cloud/start.ts';
import { buildProgram } from '../../scripts/build.ts';
import { FULL_PRODUCT } from '../../scripts/fullProduct.ts';
import type { DialogAnswers, ShownDialog } from '../../src/desktop/system/dialogs/scriptedDialogs.ts';
import type { ControlledWindow, ControlMessage, ControlRequest } from '../../src/desktop/testControl.ts';
import { browserFolders, discardAfterRun, makeTestFolder } from '../../src/desktop/testFolders.ts';
import type { Calls } from '../../src/shared/channels/index.ts';

const START_TIMEOUT_MS = 240_000;
/** The timeout of actions in a page. A busy computer can be many times slower than an idle one. */
const ACTION_TIMEOUT_MS = 120_000;
const POLL_INTERVAL_MS = 50;

/** The value of `mode` in the address of each window. */
const ROLE_MODES = {
  main: null,
  library: 'library',
  vrBuilder: 'vr-builder',
  pageDocument: 'page-document',
  slideDocument: 'slide-document',
} as const;

export type WindowRole = keyof typeof ROLE_MODES;
export type LocalCloud = CloudControl;

export interface ProgramOptions {
  /**
   * The home folder of the program, or a name for one. Use the same profile again to restart the program on the same
   * computer. Without it, a new folder is created, and deleted at the end of the test process.
   */
  profile?: string;
  env?: Record<string, string>;
  /** `own` starts a new cloud. Pass in an existing one to connect several programs. */
  cloud?: 'own' | LocalCloud;
  headless?: boolean;
  /** Command-line arguments, for example a link. */
  args?: string[];
}

export interface Program {
  page(role: WindowRole): Promise<Page>;
  invoke<Channel extends keyof Calls>(channel: Channel, argument?: unknown): Promise<Calls[Channel]['answer']>;
  readonly userData: string;
  /** Pass it to `startProgram` to restart the program on the same computer. */
  readonly profile: string;
  readonly dialogs: {
    answer<Kind extends keyof DialogAnswers>(kind: Kind, value: DialogAnswers[Kind]): void;
    shown(): Promise<ShownDialog[]>;
  };
  /** The addresses and files that the program has opened with other programs. */
  opened(): Promise<{ kind: string; target: string }[]>;
  readonly cloud: LocalCloud & {
    requests(filter?: RequestFilter): Promise<LoggedRequest[]>;
    fault(fault: Fault): Promise<void>;
  };
  /** The console output of the program so far. */
  log(): string;
  readonly process: ChildProcess;
  kill(): Promise<void>;
  quit(): Promise<number | null>;
}

interface Account {
  email: string;
  password: string;
}

/** The cloud stops when the test process ends. */
export function startLocalCloud(settings: Record<string, string> = {}): Promise<LocalCloud> {
  return startCloud({ folder: makeTestFolder('tarvexbrd-cloud'), settings });
}

/** Starts the process without waiting for its window, for tests that kill it early or expect it to exit. */
export async function launchProgram(options: ProgramOptions = {}) {
  const { headless = true, args = [] } = options;
  const home = homeOf(options.profile);
  const [folder, cloud] = await Promise.all([
    builtProgram(),
    options.cloud && options.cloud !== 'own' ? options.cloud : startLocalCloud(),
  ]);
  const child = fork(join(folder, 'main', 'main.js'), args, {
    env: {
      ...process.env,
      ...FULL_PRODUCT,
      ...cloud.environment,
      HOME: home,
      XDG_CONFIG_HOME: join(home, '.config'),
      LANG: 'ko_KR.UTF-8',
      TARVEXBRD_SECRETS_KEYFILE: join(home, 'secrets.key'),
      TARVEXBRD_TESTING: '1',
      TARVEXBRD_HEADLESS: headless ? '1' : '0',
      ...options.env,
    },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream?.setEncoding('utf8').on('data', (text: string) => {
      output += text;
    });
  }
  const exited = once(child, 'exit').then(([code]) => code as number | null);
  const killChild = () => child.kill('SIGKILL');
  process.once('exit', killChild);
  void exited.then(() => process.off('exit', killChild));
  return { child, home, cloud, exited, log: () => output };
}

export async function startProgram(options: ProgramOptions = {}): Promise<Program> {
  const { child, home, cloud, exited, log } = await launchProgram(options);
  const control = connectControl(child);
  const ended = exited.then((code) => {
    throw new Error(`The program ended with code ${code} before its window stood.\n${log()}`);
  });
  const browser = await within(Promise.race([control.started.then(connectBrowser), ended]), log);
  ended.catch(() => undefined); // After the start, the program may exit without failing the test.

  const page = (role: WindowRole) => within(waitForPage(browser, control, role), log);
  return {
    page,
    profile: home,
    userData: userDataOf(home),
    cloud,
    process: child,
    log,
    async invoke(channel, argument) {
      const main = await page('main');
      return main.evaluate(([name, value]) => globalThis.tarvexbrdBridge?.invoke(String(name), value) as never, [
        channel,
        argument,
      ] as [string, unknown]);
    },
    dialogs: {
      answer: (dialog, value) => void control.ask({ kind: 'answer-dialog', dialog, value }),
      shown: () => control.ask<ShownDialog[]>({ kind: 'dialogs' }),
    },
    opened: () => control.ask({ kind: 'opened' }),
    async kill() {
      child.kill('SIGKILL');
      await exited;
    },
    async quit() {
      void control.ask({ kind: 'quit' });
      return exited;
    },
  };
}

/** Creates an account, confirms it with the link in the email, and signs in. */
export async function signUp(program: Program, account: Account): Promise<{ userId: string }> {
  await program.invoke('auth:signup', account);
  const [mail] = await program.cloud.sql<{ link: string }>(
    'select link from local_cloud.outbox where to_address = $1 order by id desc limit 1',
    [account.email],
  );
  await fetch(String(mail?.link), { redirect: 'manual' });
  return signIn(program, account);
}

/** Signs in with the form of the main window, and waits for the home page. */
export async function signIn(program: Program, { email, password }: Account): Promise<{ userId: string }> {
  const page = await program.page('main');
  await page.locator('input[type=email]').fill(email);
  await page.locator('input[type=password]').fill(password);
  await page.keyboard.press('Enter');
  // Behind a dialog, the top bar is hidden from assistive technology.
  await page.getByRole('banner', { includeHidden: true }).first().waitFor();
  const { user } = await program.invoke('auth:get-session');
  return { userId: String(user?.id) };
}

let built: Promise<string> | undefined;

/** Builds the program once per test run. A second build would replace files that running programs need. */
function builtProgram(): Promise<string> {
  built ??= process.env.TARVEXBRD_BUILT_PROGRAM ? Promise.resolve(process.env.TARVEXBRD_BUILT_PROGRAM) : buildProgram();
  return built;
}

function homeOf(profile: string | undefined): string {
  if (!profile) {
    const home = makeTestFolder('tarvexbrd-home');
    discardAfterRun(...browserFolders(userDataOf(home)));
    return home;
  }
  const home = isAbsolute(profile) ? profile : join(tmpdir(), `tarvexbrd-${profile}`);
  mkdirSync(home, { recursive: true });
  return home;
}

function userDataOf(home: string): string {
  return join(home, '.config', 'tarvexbrd');
}

function connectControl(child: ChildProcess) {
  const waiting = new Map<number, (answer: unknown) => void>();
  let lastId = 0;
  const started = new Promise<string>((resolve) => {
    child.on('message', (message: ControlMessage) => {
      if ('kind' in message) resolve(message.debuggingPortFile);
      else waiting.get(message.id)?.(message.answer);
    });
  });
  type Question = ControlRequest extends infer Request
    ? Request extends unknown
      ? Omit<Request, 'id'>
      : never
    : never;
  return {
    started,
    ask<Answer = unknown>(question: Question): Promise<Answer> {
      const id = ++lastId;
      return new Promise((resolve) => {
        waiting.set(id, (answer) => {
          waiting.delete(id);
          resolve(answer as Answer);
        });
        if (child.connected) child.send({ id, ...question });
      });
    },
  };
}

async function connectBrowser(portFile: string): Promise<Browser> {
  const [port] = readFileSync(portFile, 'utf8').split('\n');
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { timeout: START_TIMEOUT_MS });
  for (const context of browser.contexts()) context.setDefaultTimeout(ACTION_TIMEOUT_MS);
  return browser;
}

async function waitForPage(
  browser: Browser,
  control: ReturnType<typeof connectControl>,
  role: WindowRole,
): Promise<Page> {
  const hasRole = (address: string) => {
    const url = URL.parse(address);
    return url?.pathname.endsWith('/index.html') === true && url.searchParams.get('mode') === ROLE_MODES[role];
  };
  for (;;) {
    const windows = await control.ask<ControlledWindow[]>({ kind: 'windows' });
    const found = browser
      .contexts()
      .flatMap((context) => context.pages())
      .find((page) => hasRole(page.url()));
    if (found && windows.some(({ url, visible }) => visible && hasRole(url))) return found;
    await wait(POLL_INTERVAL_MS);
  }
}

async function within<Result>(work: Promise<Result>, log: () => string): Promise<Result> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`The program did not answer in time.\n${log()}`)), START_TIMEOUT_MS);
  });
  return Promise.race([work, late]).finally(() => clearTimeout(timer));
}
