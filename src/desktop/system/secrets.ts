import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto';
import { link, mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import type { Secrets } from '../contract.ts';

/** The entry in the system's keyring that contains the encryption key. */
export interface Keyring {
  read(): Promise<Uint8Array | null>;
  write(key: Uint8Array): Promise<void>;
}

const KEY_BYTES = 32;
const FORM = 1;
const IV_BYTES = 12;
const TAG_BYTES = 16;
const HEAD_BYTES = 1 + IV_BYTES + TAG_BYTES;
/** A locked keyring asks for its password first. The start doesn't wait longer than this. */
const KEY_WAIT_MS = 30_000;

/**
 * Encrypts texts with one random key, from the configured key file or else from the system's keyring. The key file has
 * priority, so that data encrypted with it stays readable if a keyring becomes available, and so that test runs don't
 * touch the keyring.
 */
export function createSecrets({
  keyFile = process.env.TARVEXBRD_SECRETS_KEYFILE,
  keyring = openKeyring,
}: {
  keyFile?: string;
  keyring?: () => Promise<Keyring>;
} = {}): Secrets {
  let key: Uint8Array | null = null;
  let preparing: Promise<void> | null = null;

  function requireKey() {
    if (!key) throw secretsError('secrets_unavailable');
    return key;
  }

  async function fetchKey() {
    const fetched = (keyFile ? readKeyFile(keyFile) : keyring().then(readKeyring)).then(
      (found) => {
        key = found;
      },
      (error: Error) =>
        console.warn(
          '[secrets] You will have to sign in again after a restart. Without a keyring, set TARVEXBRD_SECRETS_KEYFILE.',
          error.message,
        ),
    );
    await Promise.race([fetched, setTimeout(KEY_WAIT_MS, undefined, { ref: false })]);
  }

  return {
    prepare() {
      preparing ??= fetchKey();
      return preparing;
    },
    available: () => key !== null,
    encrypt(text) {
      const iv = randomBytes(IV_BYTES);
      const cipher = createCipheriv('aes-256-gcm', requireKey(), iv);
      const sealed = [cipher.update(text, 'utf8'), cipher.final()];
      return Buffer.concat([Buffer.of(FORM), iv, cipher.getAuthTag(), ...sealed]);
    },
    decrypt(bytes) {
      const known = requireKey();
      if (bytes.length < HEAD_BYTES || bytes[0] !== FORM) throw secretsError('secret_unreadable');
      const iv = bytes.subarray(1, 1 + IV_BYTES);
      const decipher = createDecipheriv('aes-256-gcm', known, iv, { authTagLength: TAG_BYTES });
      decipher.setAuthTag(bytes.subarray(1 + IV_BYTES, HEAD_BYTES));
      try {
        return Buffer.concat([decipher.update(bytes.subarray(HEAD_BYTES)), decipher.final()]).toString('utf8');
      } catch {
        // The library's message contains nothing beyond this code.
        throw secretsError('secret_unreadable');
      }
    },
  };
}

async function readKeyFile(path: string): Promise<Uint8Array> {
  const exists = await stat(path).catch(() => null);
  if (!exists) await createKeyFile(path);
  const { mode } = exists ?? (await stat(path));
  // Windows has no such file modes; there, access depends on the permissions of the folder.
  if (process.platform !== 'win32' && mode & 0o077) throw new Error(`others may read the key file ${path}`);
  return checkedKey(await readFile(path));
}

/** Creates the file atomically, and never replaces a key that another start has just created. */
async function createKeyFile(path: string) {
  const staged = `${path}.${randomUUID()}`;
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  try {
    await writeFile(staged, randomBytes(KEY_BYTES), { flag: 'wx', mode: 0o600, flush: true });
    await link(staged, path).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EEXIST') throw error;
    });
  } finally {
    await rm(staged, { force: true });
  }
}

async function readKeyring(keyring: Keyring): Promise<Uint8Array> {
  const stored = await keyring.read();
  if (stored) return checkedKey(stored);
  await keyring.write(randomBytes(KEY_BYTES));
  // The key is read back before it is used: a keyring that doesn't persist it would make all data unreadable, and
  // another start may have written its key last.
  return checkedKey((await keyring.read()) ?? new Uint8Array());
}

function checkedKey(key: Uint8Array) {
  if (key.length !== KEY_BYTES) throw new Error('the stored key is damaged');
  return key;
}

async function openKeyring(): Promise<Keyring> {
  const { AsyncEntry } = await import('@napi-rs/keyring');
  // If the store isn't specified, Linux falls back to kernel memory, and the key would be lost at the next restart.
  const entry = new AsyncEntry('Tarvexbrd', 'encryption key', { linux: { store: 'secret-service' } });
  return {
    async read() {
      const secret = await entry.getSecret();
      return secret && Uint8Array.from(secret);
    },
    write: (key) => entry.setSecret(key),
  };
}

function secretsError(code: 'secrets_unavailable' | 'secret_unreadable') {
  return Object.assign(new Error(code), { code });
}
