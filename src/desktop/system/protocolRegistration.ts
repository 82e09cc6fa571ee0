import { mkdir, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { type RunProgram, runProgram } from './program.ts';

export interface ProtocolHandler {
  scheme: string;
  /** The program's display name. */
  name: string;
  /** The command that is started with `args` and the opened address. */
  command: string;
  args: readonly string[];
}

/** Makes this program the user's handler of a scheme. If that fails, it logs the error and returns false. */
export async function registerProtocol(
  handler: ProtocolHandler,
  { platform = process.platform, run = runProgram }: { platform?: NodeJS.Platform; run?: RunProgram } = {},
): Promise<boolean> {
  const register = { win32: registerOnWindows, darwin: registerOnMac }[platform as string] ?? registerOnLinux;
  try {
    await register(handler, run);
    return true;
  } catch (error) {
    console.warn(
      `[protocol] ${handler.scheme} could not be registered:`,
      error instanceof Error ? error.message : error,
    );
    return false;
  }
}

async function registerOnLinux({ scheme, name, command, args }: ProtocolHandler, run: RunProgram) {
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications');
  const file = `${scheme}-handler.desktop`;
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name}`,
    `Exec=${[command, ...args].map(quoteForEntry).join(' ')} %u`,
    'NoDisplay=true',
    'Terminal=false',
    `MimeType=x-scheme-handler/${scheme};`,
  ];
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, file), `${entry.join('\n')}\n`);
  await requireSuccess(run, 'xdg-mime', ['default', file, `x-scheme-handler/${scheme}`]);
}

/**
 * Desktop entries are unescaped twice, first as a string and then as an argument, and "%" has a special meaning. Plain
 * words are not quoted: without a desktop environment, the opener treats quotes as a part of the name.
 */
function quoteForEntry(text: string) {
  const plain = text.replaceAll('%', '%%');
  if (/^[\w./:=%+,@-]+$/.test(plain)) return plain;
  return `"${plain.replace(/["`$\\]/g, '\\$&').replaceAll('\\', '\\\\')}"`;
}

async function registerOnWindows({ scheme, name, command, args }: ProtocolHandler, run: RunProgram) {
  const key = `HKCU\\Software\\Classes\\${scheme}`;
  const start = [command, ...args, '%1'].map((text) => `"${text}"`).join(' ');
  await requireSuccess(run, 'reg.exe', ['add', key, '/ve', '/d', `URL:${name}`, '/f']);
  await requireSuccess(run, 'reg.exe', ['add', key, '/v', 'URL Protocol', '/d', '', '/f']);
  await requireSuccess(run, 'reg.exe', ['add', `${key}\\shell\\open\\command`, '/ve', '/d', start, '/f']);
}

const LAUNCH_SERVICES =
  '/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister';

/** On macOS, the schemes are declared in the application bundle. The system only needs to read it again. */
async function registerOnMac({ command }: ProtocolHandler, run: RunProgram) {
  const [bundle] = /^.*?\.app(?=\/)/.exec(command) ?? [];
  if (!bundle) throw new Error('the program does not run from an application bundle');
  await requireSuccess(run, LAUNCH_SERVICES, ['-f', bundle]);
}

async function requireSuccess(run: RunProgram, command: string, args: string[]) {
  const ended = await run(command, args);
  if (ended?.exitCode !== 0)
    throw new Error(`${command} ${ended ? `ended with code ${ended.exitCode}` : 'is missing'}`);
}
