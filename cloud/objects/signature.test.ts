import { expect, test } from 'vitest';
import { checkQuery, signQuery } from './signature.ts';

const signer = {
  accessKeyId: 'AKIAIOSFODNN7EXAMPLE',
  secretAccessKey: 'wJalrXUtnFEMI/K7MDENG/bPxRfiCYEXAMPLEKEY',
  region: 'us-east-1',
};
const now = Date.UTC(2013, 4, 24);

test('creates the signature of the published example', () => {
  const request = { method: 'GET', host: 'examplebucket.s3.amazonaws.com', path: '/test.txt', headers: {} };
  const query = new URLSearchParams(signQuery(signer, request, { now, expiresSeconds: 86_400 }));
  expect(query.get('X-Amz-Signature')).toBe('aeeed9bbccd4d02ee5c0109b86d86835f995330da4c265957d157751f604d404');
});

test('rejects other methods, addresses and headers, and expired signatures', () => {
  const request = { method: 'PUT', host: 'assets.example', path: '/a%20b', headers: { 'content-type': 'image/png' } };
  const query = new URLSearchParams(
    signQuery(signer, request, { now, expiresSeconds: 60, parameters: { 'x-id': 'PutObject' } }),
  );
  const arrived = { ...request, headers: { ...request.headers, 'user-agent': 'anything' } };
  const longer = new URLSearchParams(query);
  longer.set('X-Amz-Expires', '600');
  const checks = [
    checkQuery(signer, arrived, query, now + 60_000),
    checkQuery(signer, arrived, query, now + 60_001),
    checkQuery(signer, { ...arrived, method: 'GET' }, query, now),
    checkQuery(signer, { ...arrived, path: '/other' }, query, now),
    checkQuery(signer, { ...arrived, headers: { 'content-type': 'text/html' } }, query, now),
    checkQuery(signer, arrived, longer, now),
    checkQuery(signer, arrived, new URLSearchParams(), now),
  ];
  expect(checks).toEqual(['valid', 'expired', 'invalid', 'invalid', 'invalid', 'invalid', 'invalid']);
});
