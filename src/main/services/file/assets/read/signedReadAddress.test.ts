/*
 * Tests which signed URLs lead to an object key. The constants describe one valid URL, and the two
 * tables vary it: the first in ways that must not matter, the second in ways that must lead to
 * null. `read` supplies the shared policy and the owner, while the last test builds its own
 * policies.
 */
import { expect, it } from 'vitest';
import { objectKeyFromUrl, resolveSignedUrlPolicy } from './signedReadAddress.ts';

const USER = '11111111-1111-4111-8111-111111111111';
const ACCOUNT = '0'.repeat(32);
const assetId = 'ab'.repeat(32);
/**
 * No hosts are given, so the single allowed host is derived from the default bucket and the
 * account id.
 */
const policy = resolveSignedUrlPolicy({ env: { R2_ACCOUNT_ID: ACCOUNT } })!;
const [host = ''] = policy.allowedHosts;
const key = `users/${USER}/assets/${assetId}.png`;
const expires = 'X-Amz-Expires=60';

/**
 * The owner is either the user or the organisation, with the other id null, because both ids are
 * compared exactly.
 */
const read = (url: string, organizationId: string | null = null) =>
  objectKeyFromUrl(url, { policy, assetId, owner: { userId: organizationId ? null : USER, organizationId } });

// The URL parser lowercases the host and drops port 443, the default for https, so the second row
// equals the plain form.
it.each([
  [`https://${host}/${key}?${expires}&x=1`, null],
  [`https://${host.toUpperCase()}:443/${key}?${expires}`, null],
  [`https://${host}/file-library/${key}?${expires}`, null],
  [`https://${host}/organizations/org_1/${assetId}.zip?${expires}`, 'org_1'],
])('reads %s', (url, organization) => expect(read(url, organization)).toMatchObject({ assetId }));

// Some rows look harmless once parsed. A bare `#` leaves an empty hash, and `/x/../` disappears
// from the parsed path, so the raw text has to be checked. Two lives are joined to `60,60`, which
// is not `60`.
it.each([
  ['another host', `https://${host}.example/${key}?${expires}`],
  ['another port', `https://${host}:8443/${key}?${expires}`],
  ['a user name', `https://me@${host}/${key}?${expires}`],
  ['a fragment', `https://${host}/${key}?${expires}#`],
  ['no encryption', `http://${host}/${key}?${expires}`],
  ['a space at the end', `https://${host}/${key}?${expires} `],
  ['no query', `https://${host}/${key}`],
  ['a long validity', `https://${host}/${key}?X-Amz-Expires=600`],
  ['two lives', `https://${host}/${key}?${expires}&${expires}`],
  ['an escape', `https://${host}/${key.replace('.png', '%2Epng')}?${expires}`],
  ['a detour', `https://${host}/x/../${key}?${expires}`],
  ['another user', `https://${host}/${key.replace(USER, USER.replace('1', '2'))}?${expires}`],
  ['another asset', `https://${host}/${key.replace('abab', 'cdcd')}?${expires}`],
  ['an organisation’s object', `https://${host}/organizations/org_1/${assetId}.png?${expires}`],
  ['no address at all', 'tarvexboard'],
])('rejects a URL with %s', (_case, url) => expect(read(url)).toBeNull());

it('accepts URLs with the bucket in the path, and rejects all without a valid bucket and account', () => {
  // This host doesn't begin with the bucket name, so the path must start with `/pictures/`, which
  // is removed before the key is parsed.
  const byPath = resolveSignedUrlPolicy({ assetBucket: 'pictures', allowedSignedUrlHosts: ['objects.example'] })!;
  const owner = { userId: USER, organizationId: null };
  const url = (bucket: string) => `https://objects.example/${bucket}/${key}?${expires}`;
  expect(objectKeyFromUrl(url('pictures'), { policy: byPath, assetId, owner })).toMatchObject({ r2Key: key });
  expect(objectKeyFromUrl(url('others'), { policy: byPath, assetId, owner })).toBeNull();
  expect(resolveSignedUrlPolicy({ env: { R2_ACCOUNT_ID: ACCOUNT, R2_BUCKET: 'No_Bucket' } })).toBeNull();
  expect(resolveSignedUrlPolicy({ env: { R2_ACCOUNT_ID: 'short' } })).toBeNull();
});
