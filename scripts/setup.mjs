// Installs everything the project needs on a new computer. Plain JavaScript, because the tools for TypeScript are not
// installed yet.
import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join, resolve } from 'node:path';

// Older versions fail in the next line, with an error that does not name the reason.
if (!import.meta.dirname) stop(`Tarvexbrd needs Node 20.11 or newer. This is Node ${process.version}.`);

export const root = resolve(import.meta.dirname, '..');
const binaries = join(root, 'node_modules', '.bin');
const installedMark = join(root, 'node_modules', '.installed-lock');
const windows = process.platform === 'win32';

const BROWSERS = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'];
const DEBIAN_PACKAGES = {
  // Where the kernel refuses user namespaces, Chromium does not start without its sandbox package.
  browser: ['chromium', 'chromium-sandbox'],
  fonts: ['fonts-noto-cjk'],
  display: ['xvfb', 'openbox', 'xdotool'],
  dialogs: ['zenity'],
  office: ['libreoffice-impress', 'libreoffice-writer', 'libreoffice-calc'],
  database: ['postgresql'],
};

/** Returns an environment whose PATH starts with the project's own Node and tools. */
export function toolEnvironment() {
  return { ...process.env, PATH: binaries + delimiter + (process.env.PATH ?? '') };
}

/** Installs the packages of the lock file, the browser that shows the pages, and fonts. */
export async function setUp({ forTests = false } = {}) {
  // System packages come first: without root, people must install them by hand and should learn that before the long
  // part.
  if (process.platform === 'linux') await installSystemPackages(forTests);
  await installPackages();
}

/** Exits with a message if no window can open here, before an installation that takes minutes. */
export function requireDisplay({ platform, env } = process) {
  if (platform === 'win32' || platform === 'darwin' || env.TARVEXBRD_HEADLESS === '1') return;
  if (env.DISPLAY || env.WAYLAND_DISPLAY) return;
  stop('Tarvexbrd needs a graphical desktop: neither DISPLAY nor WAYLAND_DISPLAY is set.');
}

/** Runs a script with the project's own Node in this terminal. Returns its exit code. */
export function runTypeScript(script, args, env = toolEnvironment()) {
  const node = join(root, 'node_modules', 'node', 'bin', windows ? 'node.exe' : 'node');
  const child = spawn(node, [join(root, script), ...args], { cwd: root, env, stdio: 'inherit' });
  // Otherwise the script would keep running without a parent if only this process is asked to end.
  process.on('SIGTERM', () => child.kill('SIGTERM'));
  process.on('SIGINT', () => {
    // A terminal sends Ctrl+C to both processes.
    if (!process.stdin.isTTY) child.kill('SIGINT');
  });
  return new Promise((resolve) => {
    child.on('error', (error) => stop(`Could not run ${script}: ${error.message}`));
    child.on('exit', (status) => resolve(status ?? 1));
  });
}

async function installPackages() {
  const lock = readFileSync(join(root, 'package-lock.json'));
  const hash = createHash('sha256').update(lock).digest('hex');
  if (existsSync(installedMark) && readFileSync(installedMark, 'utf8') === hash) return;
  const packages = packagePaths(JSON.parse(lock));
  const countInstalled = () => packages.filter((path) => existsSync(join(root, path, 'package.json'))).length;
  const status = await runWithProgress('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    task: () => `Installing packages (${countInstalled()} of ${packages.length})`,
    options: { cwd: root, shell: windows },
  });
  if (status !== 0)
    stop('The packages could not be installed. Check the connection to the npm registry and try again.');
  writeFileSync(installedMark, hash);
}

/** Returns the folders of all packages that are meant for this platform. */
function packagePaths({ packages }) {
  const fits = (systems, own) => !systems || systems.includes(own);
  return Object.entries(packages)
    .filter(
      ([path, { os, cpu, libc }]) =>
        path && fits(os, process.platform) && fits(cpu, process.arch) && fits(libc, 'glibc'),
    )
    .map(([path]) => path);
}

async function installSystemPackages(forTests) {
  const missing = [
    ...(hasBrowser() ? [] : DEBIAN_PACKAGES.browser),
    ...(hasKoreanFont() ? [] : DEBIAN_PACKAGES.fonts),
    ...(found('zenity') ? [] : DEBIAN_PACKAGES.dialogs),
    ...(forTests && !['Xvfb', 'openbox', 'xdotool'].every(found) ? DEBIAN_PACKAGES.display : []),
    ...(forTests && !['loimpress', 'lowriter', 'localc'].every(found) ? DEBIAN_PACKAGES.office : []),
    ...(forTests && !existsSync('/usr/lib/postgresql') ? DEBIAN_PACKAGES.database : []),
  ];
  if (missing.length === 0) return;
  const isBrowserMissing = missing.includes('chromium');
  // Ubuntu only has Chromium as a snap.
  if (isBrowserMissing && isUbuntu()) {
    stop("Tarvexbrd needs Google Chrome or Microsoft Edge, because Ubuntu's Chromium can't read its files.");
  }
  if (process.getuid?.() !== 0 || !found('apt-get')) {
    if (isBrowserMissing) console.error('Tarvexbrd needs Chromium, Google Chrome or Microsoft Edge.');
    const command = found('apt-get') ? 'sudo apt-get install ' : '';
    console.error(`Please install these packages: ${command}${missing.join(' ')}`);
    if (isBrowserMissing) process.exit(1);
    return;
  }
  const options = { env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } };
  // An outdated list may still have the packages, so a failed update is no reason to stop.
  await runWithProgress('apt-get', ['update', '-q'], { task: () => 'Updating the list of system packages', options });
  const status = await runWithProgress('apt-get', ['install', '-yq', '--no-install-recommends', ...missing], {
    task: () => `Installing ${missing.join(', ')}`,
    options,
  });
  if (status !== 0) stop(`These packages could not be installed: ${missing.join(' ')}`);
}

/**
 * Runs a command and shows what it is doing and for how long: in a terminal on one line that is updated every second,
 * otherwise on a new line every 15 seconds. Returns the exit code, and prints the errors of a failed command.
 */
async function runWithProgress(command, args, { task, options }) {
  const startedAt = Date.now();
  const isTerminal = process.stdout.isTTY === true;
  const show = () => {
    const seconds = Math.round((Date.now() - startedAt) / 1000);
    const line = `${task()} … ${seconds} s`;
    process.stdout.write(isTerminal ? `\r\x1b[K${line}` : `${line}\n`);
  };
  show();
  const timer = setInterval(show, isTerminal ? 1_000 : 15_000);
  const child = spawn(command, args, { ...options, stdio: ['ignore', 'ignore', 'pipe'] });
  let errors = '';
  child.stderr.setEncoding('utf8').on('data', (text) => {
    errors += text;
  });
  const status = await new Promise((resolve) => {
    child.on('error', (error) => {
      errors += error.message;
      resolve(1);
    });
    child.on('close', resolve);
  });
  clearInterval(timer);
  show();
  if (isTerminal) process.stdout.write('\n');
  if (status !== 0) console.error(errors.trim());
  return status;
}

function found(program) {
  return spawnSync('sh', ['-c', 'command -v "$1"', 'sh', program], { stdio: 'ignore' }).status === 0;
}

function hasBrowser() {
  const chosen = process.env.TARVEXBRD_BROWSER;
  return (chosen && found(chosen)) || BROWSERS.some((name) => found(name) && !isSnap(name));
}

/**
 * Snaps can't read the hidden folder in which the program keeps its data. `src/desktop/browser/locateBrowser.ts` skips
 * the same programs.
 */
function isSnap(program) {
  const check =
    'path=$(command -v "$1"); [ "$(basename "$(readlink -f "$path")")" = snap ] || head -c 4096 "$path" | grep -q /snap/bin/';
  return spawnSync('sh', ['-c', check, 'sh', program], { stdio: 'ignore' }).status === 0;
}

function isUbuntu() {
  return existsSync('/etc/os-release') && /^ID=ubuntu$/m.test(readFileSync('/etc/os-release', 'utf8'));
}

function hasKoreanFont() {
  const fonts = spawnSync('fc-list', [':lang=ko', 'family'], { encoding: 'utf8' });
  return fonts.status === 0 && fonts.stdout.trim() !== '';
}

function stop(message) {
  console.error(message);
  process.exit(1);
}
