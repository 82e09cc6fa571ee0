/*
 * Checks text encryption together with its two key sources, a key file and a keyring. A fresh
 * temporary folder surrounds each test, and the keyring lives in memory. A restart is simulated by
 * preparing a second instance from the same source: if it decrypts what the first one sealed, both
 * found the same key. Where the key can't be obtained, preparation still resolves and the failure
 * shows up in `available()` and `encrypt`.
 */
import { chmod, mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createSecrets, type Keyring } from './secrets.ts';

let folder: string;
let keyFile: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'secrets-'));
  // The `keys` folder doesn't exist yet, so the first preparation has to create it along with the
  // file.
  keyFile = join(folder, 'keys', 'secret.key');
  // A failed key lookup is reported with a warning instead of a rejection, which would clutter the
  // output of the failure tests.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(folder, { recursive: true });
});

/**
 * Encrypting before `prepare` has settled would throw `secrets_unavailable`, so the tests get
 * their instances from here.
 */
async function prepared(options: Parameters<typeof createSecrets>[0]) {
  const secrets = createSecrets(options);
  await secrets.prepare();
  return secrets;
}

/**
 * Starts without a key, so the first preparation writes a random one and reads it back. A second
 * preparation with the same object then finds it in `stored`.
 */
function memoryKeyring(): Keyring & { stored: Uint8Array | null } {
  return {
    stored: null,
    async read() {
      return this.stored;
    },
    async write(key) {
      this.stored = key;
    },
  };
}

describe('an encrypted text', () => {
  it('can be decrypted after a restart with the same key, and never looks the same twice', async () => {
    const first = await prepared({ keyFile });
    const sealed = first.encrypt('{"token":"비밀 🔑"}');
    // A new random IV per call makes the two results differ although text and key are equal.
    expect(first.encrypt('{"token":"비밀 🔑"}')).not.toEqual(sealed);
    expect((await prepared({ keyFile })).decrypt(new Uint8Array(sealed))).toBe('{"token":"비밀 🔑"}');
    expect(first.decrypt(first.encrypt(''))).toBe('');
  });

  it('is refused when any byte was changed, when it is cut, or with another key', async () => {
    const secrets = await prepared({ keyFile });
    const sealed = secrets.encrypt('token');
    // The sealed token has 34 bytes: the form byte at 0, the IV at 1 to 12, the tag at 13 to 28
    // and the ciphertext at 29 to 33. Cuts below 29 bytes fail the length check, longer ones the
    // tag check.
    for (let position = 0; position < sealed.length; position++) {
      const changed = Uint8Array.from(sealed);
      changed[position]! ^= 1;
      expect(() => secrets.decrypt(changed)).toThrow('secret_unreadable');
      expect(() => secrets.decrypt(sealed.subarray(0, position))).toThrow('secret_unreadable');
    }
    const stranger = await prepared({ keyFile: join(folder, 'other.key') });
    expect(() => stranger.decrypt(sealed)).toThrow('secret_unreadable');
  });
});

describe('the key file', () => {
  it('is readable only by its owner, and is created once by simultaneous starts', async () => {
    // Twelve starts race to link their own staged key to one path. The losers ignore the existing
    // file and read the winner's key, so a text sealed by one start opens in the others.
    const starts = await Promise.all(Array.from({ length: 12 }, () => prepared({ keyFile })));
    const sealed = starts[0]!.encrypt('token');
    expect(starts.map((secrets) => secrets.decrypt(sealed))).toEqual(starts.map(() => 'token'));
    expect((await stat(keyFile)).mode & 0o777).toBe(0o600);
  });

  it.each([
    { fault: 'readable by others', size: 32, mode: 0o644 },
    { fault: 'damaged', size: 31, mode: 0o600 },
  ])('is neither used nor replaced when it is $fault', async ({ size, mode }) => {
    const path = join(folder, 'given.key');
    await writeFile(path, Buffer.alloc(size, 7));
    // Sets the exact mode, because the one given at creation depends on the umask. With 0o644, the
    // group and other bits leave 0o044, and the key is refused.
    await chmod(path, mode);
    const secrets = await prepared({ keyFile: path });
    expect(secrets.available()).toBe(false);
    expect(() => secrets.encrypt('token')).toThrow('secrets_unavailable');
    // Replacing an unusable key file would make everything encrypted with the old key unreadable
    // for good.
    expect(await readFile(path)).toEqual(Buffer.alloc(size, 7));
  });
});

describe('the keyring', () => {
  it('keeps the same key from the first start on', async () => {
    const keyring = memoryKeyring();
    const sealed = (await prepared({ keyFile: '', keyring: async () => keyring })).encrypt('token');
    expect((await prepared({ keyFile: '', keyring: async () => keyring })).decrypt(sealed)).toBe('token');
  });

  // The lookup fails at three stages: opening the keyring, writing the new key, and reading it
  // back. In the last case the missing key counts as zero bytes instead of 32.
  it.each<[string, () => Promise<Keyring>]>([
    ['is missing', () => Promise.reject(new Error('no keyring'))],
    ['cannot be written', async () => ({ ...memoryKeyring(), write: () => Promise.reject(new Error('locked')) })],
    ['forgets', async () => ({ read: async () => null, write: async () => {} })],
  ])('stores no secrets when it %s', async (_, keyring) => {
    const secrets = await prepared({ keyFile: '', keyring });
    expect(secrets.available()).toBe(false);
    expect(() => secrets.encrypt('token')).toThrow('secrets_unavailable');
  });
});
