/**
 * Creates the installable program: one folder with the runtime, the bundled program and its pages. Updates replace it
 * whole.
 */
import { createHash, createPrivateKey, createPublicKey } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { chmod, copyFile, cp, mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { ZipFile } from 'yazl';
import packageFacts from '../package.json' with { type: 'json' };
import { type Release, signRelease } from '../src/desktop/system/updater/release.ts';
import {
  collectDesktopPublicConfig,
  DESKTOP_PUBLIC_CONFIG_FILE_NAME,
} from '../src/main/bootstrap/desktopPublicConfig.ts';
import { readLocalEnvironment } from '../src/main/bootstrap/localEnvironment.ts';
import { buildProgram, GUEST_BOARD_FOLDER, NATIVE_PACKAGES, root, TOUR_VIEWER_FOLDER } from './build.ts';
import { listFiles } from './files.ts';

const platform = `${process.platform}-${process.arch}`;
const windows = process.platform === 'win32';
/**
 * The program doesn't start without a server in its settings. These placeholders are replaced when the local cloud
 * starts.
 */
const LOCAL_CLOUD_CONFIG = {
  SUPABASE_URL: 'https://local-cloud.invalid',
  SUPABASE_ANON_KEY: 'sb_publishable_local_cloud',
};
const LOCAL_CLOUD_SOURCES = [
  'cloud',
  'server/shared',
  'src/shared',
  'src/desktop/application/systemFolders.ts',
  'scripts/fullProduct.ts',
  'scripts/localCloud.ts',
  'scripts/startPackaged.ts',
];
const LOCAL_CLOUD_PACKAGES = [
  '@electric-sql/pglite',
  '@hocuspocus/server',
  '@peculiar/x509',
  'fflate',
  'h264-mp4-encoder',
  'lib0',
  'postgres',
  'reflect-metadata',
  'uqr',
  'ws',
  'yjs',
  'zod',
];

export interface PackageOptions {
  /** Folder for the program's folder and its archive. */
  target?: string;
  version?: string;
  env?: NodeJS.ProcessEnv;
  /** Address of the release feed that the program checks for updates. */
  feed?: string;
  /** Private key as PEM text. It signs the release; its public key is built into the program. */
  signingKey?: string;
}

export async function packageProgram(
  options: PackageOptions = {},
): Promise<{ folder: string; archive: string | null }> {
  const { target = join(root, 'out'), version = packageFacts.version, env = process.env, feed, signingKey } = options;
  const configured = collectDesktopPublicConfig(env);
  const hasServer = Boolean(configured.SUPABASE_URL && configured.SUPABASE_ANON_KEY);
  const config = hasServer ? configured : { ...configured, ...LOCAL_CLOUD_CONFIG };
  const name = `tarvexbrd-${version}-${platform}`;
  const folder = join(target, name);
  await rm(folder, { recursive: true, force: true });
  await mkdir(join(folder, 'dist'), { recursive: true });
  const built = await buildProgram();
  const publicKey = signingKey && createPublicKey(signingKey).export({ type: 'spki', format: 'pem' });
  const updates = feed && publicKey ? { feed, publicKey } : null;
  const facts = { name: 'tarvexbrd', version, type: 'module', packaged: true, updates };
  await Promise.all([
    ...['pages', TOUR_VIEWER_FOLDER].map((name) =>
      cp(join(built, name), join(folder, 'dist', name), { recursive: true }),
    ),
    copyFile(join(built, 'THIRD_PARTY_NOTICES.txt'), join(folder, 'dist', 'THIRD_PARTY_NOTICES.txt')),
    cp(join(built, 'main'), join(folder, 'dist', 'main'), { recursive: true, filter: (path) => !isSourceMap(path) }),
    keepSourceMaps(join(built, 'main'), `${folder}-source-maps`),
    cp(join(root, 'public'), join(folder, 'public'), { recursive: true, filter: (path) => !path.endsWith('sketchup') }),
    ...(await withDependencies(NATIVE_PACKAGES)).map((path) =>
      cp(join(root, path), join(folder, path), { recursive: true }),
    ),
    copyFile(process.execPath, join(folder, basename(process.execPath))),
    writeFile(join(folder, DESKTOP_PUBLIC_CONFIG_FILE_NAME), JSON.stringify(config, null, 2)),
    writeFile(join(folder, 'package.json'), JSON.stringify(facts, null, 2)),
    writeLauncher(folder, hasServer ? 'dist/main/main.js' : 'scripts/startPackaged.ts'),
    hasServer ? undefined : addLocalCloud(built, folder),
  ]);
  return { folder, archive: signingKey ? await writeRelease({ folder, target, name, version, signingKey }) : null };
}

const isSourceMap = (path: string) => path.endsWith('.map');

/** Source maps don't ship. Whoever makes the release keeps them, to read the stacks that users send. */
async function keepSourceMaps(from: string, folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder, { recursive: true });
  const maps = (await listFiles(from)).filter(isSourceMap);
  await Promise.all(maps.map((path) => copyFile(join(from, path), join(folder, basename(path)))));
}

async function writeLauncher(folder: string, program: string): Promise<void> {
  const [file, text] = windows
    ? ['tarvexbrd.cmd', `@"%~dp0node.exe" "%~dp0${program.replaceAll('/', '\\')}" %*\r\n`]
    : ['tarvexbrd', `#!/bin/sh\nhere=$(dirname "$(readlink -f "$0")")\nexec "$here/node" "$here/${program}" "$@"\n`];
  await writeFile(join(folder, file), text);
  await chmod(join(folder, file), 0o755);
}

/** The local cloud isn't bundled: Node runs its TypeScript sources directly. */
async function addLocalCloud(built: string, folder: string): Promise<void> {
  await Promise.all([
    ...LOCAL_CLOUD_SOURCES.map((path) =>
      cp(join(root, path), join(folder, path), { recursive: true, filter: (file) => !file.includes('.test.') }),
    ),
    cp(join(built, GUEST_BOARD_FOLDER), join(folder, 'dist', GUEST_BOARD_FOLDER), { recursive: true }),
    ...(await withDependencies(LOCAL_CLOUD_PACKAGES)).map((path) =>
      cp(join(root, path), join(folder, path), { recursive: true }),
    ),
  ]);
}

/** Returns the folders of these packages and of all their dependencies that are installed on this computer. */
async function withDependencies(names: readonly string[]): Promise<string[]> {
  const found = new Set<string>();
  const add = async (name: string): Promise<void> => {
    const path = `node_modules/${name}`;
    if (found.has(path)) return;
    const text = await readFile(join(root, path, 'package.json'), 'utf8').catch(() => null);
    if (!text) return;
    found.add(path);
    const { dependencies = {}, optionalDependencies = {}, peerDependencies = {} } = JSON.parse(text);
    const needed = { ...dependencies, ...optionalDependencies, ...peerDependencies };
    for (const dependency of Object.keys(needed)) await add(dependency);
  };
  for (const name of names) await add(name);
  return [...found];
}

/** Writes the archive and the signed JSON file that describes it to the release feed. */
async function writeRelease(release: {
  folder: string;
  target: string;
  name: string;
  version: string;
  signingKey: string;
}): Promise<string> {
  const { folder, target, name, version, signingKey } = release;
  const archive = join(target, `${name}.zip`);
  const zip = new ZipFile();
  for (const path of await listFiles(folder)) {
    zip.addFile(join(folder, path), path.replaceAll('\\', '/'), { mode: (await stat(join(folder, path))).mode });
  }
  zip.end();
  await pipeline(zip.outputStream, createWriteStream(archive));
  const hash = createHash('sha256');
  for await (const bytes of createReadStream(archive)) hash.update(bytes);
  const described: Release = {
    version,
    platform,
    package: basename(archive),
    size: (await stat(archive)).size,
    sha256: hash.digest('hex'),
  };
  const signed = signRelease(described, createPrivateKey(signingKey));
  await writeFile(join(target, `${platform}.json`), JSON.stringify(signed, null, 2));
  return archive;
}

if (import.meta.main) {
  readLocalEnvironment();
  const { TARVEXBRD_UPDATE_FEED: feed, TARVEXBRD_SIGNING_KEY_FILE: keyFile } = process.env;
  const signingKey = keyFile ? await readFile(keyFile, 'utf8') : undefined;
  const { folder, archive } = await packageProgram({ feed, signingKey });
  console.log(archive ? `${folder}\n${archive}` : folder);
}
