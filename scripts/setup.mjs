// Installs what a fresh computer lacks. Plain JavaScript: it runs before there is anything to run TypeScript with.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join, resolve } from 'node:path';

export const root = resolve(import.meta.dirname, '..');
const binaries = join(root, 'node_modules', '.bin');
const installedMark = join(root, 'node_modules', '.installed-lock');
const windows = process.platform === 'win32';

const BROWSERS = [
  process.env.TARVEXBRD_BROWSER,
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
];
const DEBIAN_PACKAGES = {
  browser: ['chromium'],
  fonts: ['fonts-noto-cjk'],
  display: ['xvfb', 'openbox', 'xdotool'],
  dialogs: ['zenity'],
};

/** The environment in which the project's own Node and tools come first. */
export function toolEnvironment() {
  return { ...process.env, PATH: binaries + delimiter + (process.env.PATH ?? '') };
}

/** Packages of the lock file, and the browser and fonts that the pages are drawn with. */
export function setUp({ forTests = false } = {}) {
  installPackages();
  if (process.platform === 'linux') installSystemPackages(forTests);
}

/** Runs a script of the project under its own Node, handing on this process's terminal. */
export function runTypeScript(script, args, env = toolEnvironment()) {
  const node = join(root, 'node_modules', 'node', 'bin', windows ? 'node.exe' : 'node');
  const ended = spawnSync(node, [join(root, script), ...args], { cwd: root, env, stdio: 'inherit' });
  if (ended.error) stop(`Could not run ${script}: ${ended.error.message}`);
  return ended.status ?? 1;
}

function installPackages() {
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  if (existsSync(installedMark) && readFileSync(installedMark, 'utf8') === lock) return;
  console.log('Installing packages …');
  const npm = spawnSync('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: root,
    stdio: 'inherit',
    shell: windows,
  });
  if (npm.status !== 0)
    stop('The packages could not be installed. Check the connection to the npm registry and try again.');
  writeFileSync(installedMark, lock);
}

function installSystemPackages(forTests) {
  const missing = [
    ...(BROWSERS.some((name) => name && found(name)) ? [] : DEBIAN_PACKAGES.browser),
    ...(hasKoreanFont() ? [] : DEBIAN_PACKAGES.fonts),
    ...(found('zenity') ? [] : DEBIAN_PACKAGES.dialogs),
    ...(forTests && !['Xvfb', 'openbox', 'xdotool'].every(found) ? DEBIAN_PACKAGES.display : []),
  ];
  if (missing.length === 0) return;
  if (process.getuid?.() !== 0 || !found('apt-get')) {
    console.error(`Please install: ${missing.join(' ')}`);
    if (missing.includes('chromium')) process.exit(1);
    return;
  }
  console.log(`Installing ${missing.join(', ')} …`);
  const options = {
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    stdio: ['ignore', 'ignore', 'inherit'],
  };
  spawnSync('apt-get', ['update', '-q'], options);
  const apt = spawnSync('apt-get', ['install', '-yq', '--no-install-recommends', ...missing], options);
  if (apt.status !== 0) stop(`These packages could not be installed: ${missing.join(' ')}`);
}

function found(program) {
  return spawnSync('sh', ['-c', 'command -v "$1"', 'sh', program], { stdio: 'ignore' }).status === 0;
}

function hasKoreanFont() {
  const fonts = spawnSync('fc-list', [':lang=ko', 'family'], { encoding: 'utf8' });
  return fonts.status === 0 && fonts.stdout.trim() !== '';
}

function stop(message) {
  console.error(message);
  process.exit(1);
}
