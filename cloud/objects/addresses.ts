/** Creates signed and public URLs of objects, and checks them when clients use them. */
import type { ObjectStore, SignedPut } from '../contract.ts';
import { checkQuery, encodeComponent, type SignatureCheck, type Signer, signQuery } from './signature.ts';

export interface ObjectHosts {
  /** All hosts of the store are subdomains of this domain. */
  domain: string;
  /** 32 hexadecimal digits. */
  account: string;
  publicBucket: string;
}

/** The object that a request refers to, and whether the request is allowed. */
export interface ObjectRequest {
  bucket: string;
  key: string;
  access: SignatureCheck;
  /** Value for the "content-disposition" header. */
  disposition: string | null;
}

export interface ArrivedRequest {
  method: string;
  headers: Record<string, string>;
  /** Path and query, unchanged from the request. */
  target: string;
}

type Addresses = Pick<ObjectStore, 'presignGet' | 'presignPut' | 'presignPart' | 'publicAddress'> & {
  /** Returns null if the host or path doesn't refer to an object. */
  resolve(request: ArrivedRequest): ObjectRequest | null;
};

const READ_SECONDS = 60;
const WRITE_SECONDS = 300;
const IMMUTABLE = 'public, max-age=31536000, immutable';

export function createAddresses(hosts: ObjectHosts, signer: Signer, now: () => number): Addresses {
  const accountDomain = `.${hosts.account}.${hosts.domain}`;
  const publicHost = `public.${hosts.domain}`;

  function signPut(bucket: string, key: string, headers: Record<string, string>, expiresSeconds: number): SignedPut {
    const request = { method: 'PUT', host: bucket + accountDomain, path: pathOf(key), headers };
    const signedAt = Math.floor(now() / 1000) * 1000;
    const parameters = { 'X-Amz-Content-Sha256': 'UNSIGNED-PAYLOAD', 'x-id': 'PutObject' };
    const query = signQuery(signer, request, { now: signedAt, expiresSeconds, parameters });
    return { url: `https://${request.host}${request.path}?${query}`, headers, signedAt };
  }

  return {
    presignGet(bucket, key, { expiresSeconds = READ_SECONDS, fileName } = {}) {
      const request = { method: 'GET', host: bucket + accountDomain, path: pathOf(key), headers: {} };
      const parameters: Record<string, string> = { 'X-Amz-Content-Sha256': 'UNSIGNED-PAYLOAD', 'x-id': 'GetObject' };
      if (fileName) parameters['response-content-disposition'] = attachment(fileName);
      const query = signQuery(signer, request, { now: now(), expiresSeconds, parameters });
      return `https://${request.host}${request.path}?${query}`;
    },

    presignPut(bucket, key, { contentType, size, sha256, cacheControl = IMMUTABLE, expiresSeconds = WRITE_SECONDS }) {
      const headers: Record<string, string> = {
        'cache-control': cacheControl,
        'content-length': String(size),
        'content-type': contentType,
        'if-none-match': '*',
      };
      if (sha256) headers['x-amz-checksum-sha256'] = Buffer.from(sha256, 'hex').toString('base64');
      return signPut(bucket, key, headers, expiresSeconds);
    },

    presignPart(bucket, key, { size, md5, expiresSeconds = WRITE_SECONDS }) {
      return signPut(bucket, key, { 'content-length': String(size), 'content-md5': md5 }, expiresSeconds);
    },

    publicAddress(key) {
      return `https://${publicHost}${pathOf(key)}`;
    },

    resolve({ method, headers, target }) {
      const [path = '', search = ''] = target.split('?', 2);
      const query = new URLSearchParams(search);
      const disposition = query.get('response-content-disposition');
      const host = (headers.host ?? '').replace(/:\d+$/, '').toLowerCase();
      const key = keyOf(path);
      if (!key) return null;
      if (host === publicHost) {
        return { bucket: hosts.publicBucket, key, access: method === 'GET' ? 'valid' : 'invalid', disposition: null };
      }
      if (!host.endsWith(accountDomain)) return null;
      const access = checkQuery(signer, { method, host, path, headers }, query, now());
      return { bucket: host.slice(0, -accountDomain.length), key, access, disposition };
    },
  };
}

function pathOf(key: string): string {
  return `/${key.split('/').map(encodeComponent).join('/')}`;
}

function keyOf(path: string): string | null {
  try {
    return decodeURIComponent(path.slice(1)) || null;
  } catch {
    return null; // invalid percent-encoding
  }
}

/** Contains a simplified name for old browsers, and the exact name for others. */
function attachment(fileName: string): string {
  const plainName = fileName.replace(/[^\w .()-]/g, '_');
  return `attachment; filename="${plainName}"; filename*=UTF-8''${encodeComponent(fileName)}`;
}
