/**
 * The certificate of the object store's hosts. Clients accept signed addresses over HTTPS only, so the local cloud
 * has an authority of its own, which programs trust for these hosts alone. The platform signs, but writes no
 * certificates; the few ASN.1 forms that two of them need stand below.
 */
import { createHash, generateKeyPairSync, type KeyObject, randomBytes, sign } from 'node:crypto';

export interface HostCertificate {
  /** All in PEM. */
  key: string;
  certificate: string;
  authority: string;
}

const DAY_MS = 24 * 60 * 60 * 1000;
const LIFETIME_MS = 10 * 365 * DAY_MS;

const TRUE = Buffer.from('0101ff', 'hex');
const OID = {
  commonName: Buffer.from('0603550403', 'hex'),
  ecdsaWithSha256: Buffer.from('06082a8648ce3d040302', 'hex'),
  subjectKeyIdentifier: Buffer.from('0603551d0e', 'hex'),
  keyUsage: Buffer.from('0603551d0f', 'hex'),
  subjectAltName: Buffer.from('0603551d11', 'hex'),
  basicConstraints: Buffer.from('0603551d13', 'hex'),
  authorityKeyIdentifier: Buffer.from('0603551d23', 'hex'),
  extendedKeyUsage: Buffer.from('0603551d25', 'hex'),
  serverAuth: Buffer.from('06082b06010505070301', 'hex'),
};

/** The authority's key signs this one certificate and is forgotten, so nobody can use it for another host. */
export function issueHostCertificate(hosts: readonly string[], now = Date.now()): HostCertificate {
  const authority = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const server = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const authorityId = createHash('sha1')
    .update(authority.publicKey.export({ type: 'spki', format: 'der' }))
    .digest();
  const validity = { from: new Date(now - DAY_MS), until: new Date(now + LIFETIME_MS) };
  const issuer = { name: 'Tarvexbrd local cloud', key: authority.privateKey };
  return {
    key: server.privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    certificate: certificate({
      subject: hosts[0] ?? 'localhost',
      publicKey: server.publicKey,
      issuer,
      validity,
      extensions: [
        extension(OID.subjectAltName, sequence(...hosts.map((host) => tlv(0x82, Buffer.from(host, 'ascii'))))),
        extension(OID.extendedKeyUsage, sequence(OID.serverAuth)),
        extension(OID.authorityKeyIdentifier, sequence(tlv(0x80, authorityId))),
      ],
    }),
    authority: certificate({
      subject: issuer.name,
      publicKey: authority.publicKey,
      issuer,
      validity,
      extensions: [
        extension(OID.basicConstraints, sequence(TRUE), 'critical'),
        extension(OID.keyUsage, tlv(0x03, Buffer.from([2, 0b0000_0100])), 'critical'),
        extension(OID.subjectKeyIdentifier, tlv(0x04, authorityId)),
      ],
    }),
  };
}

interface CertificateFacts {
  subject: string;
  publicKey: KeyObject;
  issuer: { name: string; key: KeyObject };
  validity: { from: Date; until: Date };
  extensions: Buffer[];
}

function certificate({ subject, publicKey, issuer, validity, extensions }: CertificateFacts): string {
  const algorithm = sequence(OID.ecdsaWithSha256);
  const facts = sequence(
    tlv(0xa0, tlv(0x02, Buffer.from([2]))), // the third version, which has extensions
    tlv(0x02, Buffer.from([1]), randomBytes(15)), // the serial number must be positive
    algorithm,
    commonName(issuer.name),
    sequence(time(validity.from), time(validity.until)),
    commonName(subject),
    publicKey.export({ type: 'spki', format: 'der' }),
    tlv(0xa3, sequence(...extensions)),
  );
  const signature = sign('sha256', facts, issuer.key);
  const body = sequence(facts, algorithm, tlv(0x03, Buffer.from([0]), signature)).toString('base64');
  return `-----BEGIN CERTIFICATE-----\n${body.replace(/.{1,64}/g, '$&\n')}-----END CERTIFICATE-----\n`;
}

/** Tag, length, value: every ASN.1 form is built of these. */
function tlv(tag: number, ...content: Buffer[]): Buffer {
  const value = Buffer.concat(content);
  if (value.length < 0x80) return Buffer.concat([Buffer.from([tag, value.length]), value]);
  const digits = value.length.toString(16);
  const length = Buffer.from(digits.length % 2 ? `0${digits}` : digits, 'hex');
  return Buffer.concat([Buffer.from([tag, 0x80 | length.length]), length, value]);
}

function sequence(...content: Buffer[]): Buffer {
  return tlv(0x30, ...content);
}

function commonName(name: string): Buffer {
  return sequence(tlv(0x31, sequence(OID.commonName, tlv(0x0c, Buffer.from(name, 'utf8')))));
}

/** With two digits for the year, as certificates write every year before 2050. */
function time(date: Date): Buffer {
  return tlv(
    0x17,
    Buffer.from(
      date
        .toISOString()
        .slice(2)
        .replace(/[-:T]|\.\d+/g, ''),
      'ascii',
    ),
  );
}

function extension(id: Buffer, value: Buffer, critical?: 'critical'): Buffer {
  return sequence(id, ...(critical ? [TRUE] : []), tlv(0x04, value));
}
