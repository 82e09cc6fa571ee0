import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto';
import { promisify } from 'node:util';

const derive = promisify(scrypt) as (password: string, salt: Buffer, length: number) => Promise<Buffer>;

export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16);
  return `scrypt$${salt.toString('base64url')}$${(await derive(password, salt, 32)).toString('base64url')}`;
}

/**
 * Takes the same time for accounts without a password, so that the duration doesn't reveal which addresses have one.
 */
export async function isPassword(password: string, stored: string | null): Promise<boolean> {
  const [, salt = '', expected = ''] = stored?.split('$') ?? [];
  const actual = await derive(password, Buffer.from(salt, 'base64url'), 32);
  const wanted = Buffer.from(expected, 'base64url');
  return wanted.length === actual.length && timingSafeEqual(wanted, actual);
}
