import { createHmac, timingSafeEqual } from 'node:crypto';
import { readKey } from '../folder.ts';
import { isSameText } from '../secrets.ts';

export interface TokenClaims extends Record<string, unknown> {
  role: string;
  sub?: string;
  session_id?: string;
  exp?: number;
}

export type TokenResult = { claims: TokenClaims } | { refusal: 'malformed' | 'expired' };

export interface Tokens {
  sign(claims: TokenClaims): string;
  read(token: string): TokenResult;
  /** Returns a signature of 32 bytes that only this server can create. */
  seal(content: Uint8Array): Buffer;
  isSeal(content: Uint8Array, seal: Uint8Array): boolean;
  readonly anonKey: string;
}

/** The key is stored with the data, so tokens and the public key stay valid after a restart. */
export async function openTokens(keyFile: string, now: () => number): Promise<Tokens> {
  const key = await readKey(keyFile);
  const signatureOf = (text: string) => createHmac('sha256', key).update(text).digest('base64url');

  function sign(claims: TokenClaims): string {
    const content = `${encode({ alg: 'HS256', typ: 'JWT' })}.${encode(claims)}`;
    return `${content}.${signatureOf(content)}`;
  }

  function read(token: string): TokenResult {
    const [header, payload, signature, ...rest] = token.split('.');
    if (!header || !payload || !signature || rest.length) return { refusal: 'malformed' };
    if (!isSameText(signature, signatureOf(`${header}.${payload}`))) return { refusal: 'malformed' };
    const claims = JSON.parse(Buffer.from(payload, 'base64url').toString('utf8')) as TokenClaims;
    return claims.exp !== undefined && claims.exp * 1000 <= now() ? { refusal: 'expired' } : { claims };
  }

  const seal = (content: Uint8Array) => createHmac('sha256', key).update('seal').update(content).digest();

  return {
    sign,
    read,
    seal,
    isSeal: (content, presented) => presented.length === 32 && timingSafeEqual(presented, seal(content)),
    anonKey: sign({ iss: 'supabase', role: 'anon' }),
  };
}

function encode(value: unknown): string {
  return Buffer.from(JSON.stringify(value)).toString('base64url');
}
