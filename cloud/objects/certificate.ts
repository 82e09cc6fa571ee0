/**
 * Creates the certificate for the hosts of the object store. Clients accept signed URLs only over HTTPS, so the local
 * cloud has its own certificate authority. The program trusts it only for these hosts.
 */
import { KeyObject } from 'node:crypto';

export interface HostCertificate {
  /** All values are PEM text. */
  key: string;
  certificate: string;
  authority: string;
}

const DAY_MS = 24 * 60 * 60 * 1000;
const LIFETIME_MS = 10 * 365 * DAY_MS;
const AUTHORITY_NAME = 'CN=Tarvexbrd local cloud';
const SIGNING = { name: 'ECDSA', namedCurve: 'P-256', hash: 'SHA-256' };

/** The authority's key is not stored, so that nobody can create certificates for other hosts. */
export async function issueHostCertificate(hosts: readonly string[], now = Date.now()): Promise<HostCertificate> {
  // Loaded on demand, because only the first start needs it. The library requires the polyfill to be loaded first.
  await import('reflect-metadata');
  const x509 = await import('@peculiar/x509');
  const createKeys = () => crypto.subtle.generateKey(SIGNING, true, ['sign', 'verify']);
  const [authority, server] = await Promise.all([createKeys(), createKeys()]);
  const validity = { notBefore: new Date(now - DAY_MS), notAfter: new Date(now + LIFETIME_MS) };

  const authorityCertificate = await x509.X509CertificateGenerator.createSelfSigned({
    ...validity,
    name: AUTHORITY_NAME,
    keys: authority,
    signingAlgorithm: SIGNING,
    extensions: [
      new x509.BasicConstraintsExtension(true, undefined, true),
      new x509.KeyUsagesExtension(x509.KeyUsageFlags.keyCertSign, true),
      await x509.SubjectKeyIdentifierExtension.create(authority.publicKey),
    ],
  });
  const hostCertificate = await x509.X509CertificateGenerator.create({
    ...validity,
    subject: `CN=${hosts[0] ?? 'localhost'}`,
    issuer: AUTHORITY_NAME,
    publicKey: server.publicKey,
    signingKey: authority.privateKey,
    signingAlgorithm: SIGNING,
    extensions: [
      new x509.SubjectAlternativeNameExtension(hosts.map((value) => ({ type: 'dns' as const, value }))),
      new x509.ExtendedKeyUsageExtension([x509.ExtendedKeyUsage.serverAuth]),
      await x509.AuthorityKeyIdentifierExtension.create(authority.publicKey),
    ],
  });
  return {
    key: KeyObject.from(server.privateKey).export({ type: 'pkcs8', format: 'pem' }).toString(),
    certificate: `${hostCertificate.toString('pem')}\n`,
    authority: `${authorityCertificate.toString('pem')}\n`,
  };
}
