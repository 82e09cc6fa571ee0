/**
 * A release feed is a folder on a web server. For every kind of computer it holds one description, for example
 * "linux-x64.json", and beside it the package that the description names: a ZIP archive of the whole program folder.
 *
 *   { "version": "1.4.0", "platform": "linux-x64", "package": "tarvexbrd-1.4.0-linux-x64.zip",
 *     "size": 104857600, "sha256": "<64 hexadecimal digits>", "signature": "<base64>" }
 *
 * The signature is Ed25519 over the UTF-8 text of the JSON list
 * ["tarvexbrd release", version, platform, package, size, sha256], without spaces.
 */
import { type KeyLike, sign, verify } from 'node:crypto';

export interface Release {
  version: string;
  /** Node's names for the system and the processor, such as "win32-x64" or "darwin-arm64". */
  platform: string;
  /** The package's file name in the feed. */
  package: string;
  size: number;
  /** Lower-case hexadecimal. */
  sha256: string;
}

export interface SignedRelease extends Release {
  signature: string;
}

const VERSION = /^\d+\.\d+\.\d+(?:[-+][A-Za-z0-9.-]+)?$/;
const PACKAGE = /^[A-Za-z0-9][A-Za-z0-9._-]*\.zip$/;
const SHA256 = /^[0-9a-f]{64}$/;

/**
 * Returns the content of `<platform>.json` for the feed. This runs on the release machine: the private key is never
 * shipped.
 */
export function signRelease(release: Release, privateKey: KeyLike): SignedRelease {
  if (!isRelease(release)) throw new TypeError('A release needs a version, platform, package, size and sha256');
  return { ...release, signature: sign(null, signedText(release), privateKey).toString('base64') };
}

/** Returns null unless the text describes a release for this platform with a valid signature. */
export function readSignedRelease(text: string, platform: string, publicKey: KeyLike): Release | null {
  const release = parse(text);
  if (!isRelease(release) || release.platform !== platform || typeof release.signature !== 'string') return null;
  const { signature, ...described } = release;
  return verify(null, signedText(release), publicKey, Buffer.from(signature, 'base64')) ? described : null;
}

/** Compares the three version numbers and ignores any suffix. */
export function isNewerVersion(candidate: string, current: string): boolean {
  const next = numbersOf(candidate);
  const now = numbersOf(current);
  if (!next || !now) return false;
  const differing = next.findIndex((number, index) => number !== now[index]);
  return differing !== -1 && Number(next[differing]) > Number(now[differing]);
}

function numbersOf(version: string): number[] | null {
  const numbers = (version.split(/[-+]/)[0] ?? '').split('.').map(Number);
  return numbers.length === 3 && numbers.every(Number.isSafeInteger) ? numbers : null;
}

function signedText({ version, platform, package: file, size, sha256 }: Release) {
  return Buffer.from(JSON.stringify(['tarvexbrd release', version, platform, file, size, sha256]));
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

function isRelease(value: unknown): value is Release & { signature?: unknown } {
  if (typeof value !== 'object' || value === null) return false;
  const { version, platform, package: file, size, sha256 } = value as Record<string, unknown>;
  return (
    typeof version === 'string' &&
    VERSION.test(version) &&
    typeof platform === 'string' &&
    typeof file === 'string' &&
    PACKAGE.test(file) &&
    Number.isSafeInteger(size) &&
    Number(size) > 0 &&
    typeof sha256 === 'string' &&
    SHA256.test(sha256)
  );
}
