/*
 * Tests the validators of the second team upload protocol from the server's responses to the
 * messages of the pages. The constants at the top form one consistent upload, and each case
 * replaces a single part of it, so that a failure points to one rule. Valid messages must usually
 * come back as the same object, and invalid ones must throw a specific code. The last test covers
 * the copy template of a pending image, which has its own error code. The tests need no server,
 * because both sides of an exchange are plain objects.
 */
import { createHash } from 'node:crypto';
import { describe, expect, it } from 'vitest';
import { applyTeamImageCopyTemplate, validateTeamImageCopyTemplate } from './teamImageCopyTemplate.ts';
import { serializeAckDigestInput, validateIpcRequest, validateIpcResponse } from './uploadV2ChannelContract.ts';
import { validateHttpExchange } from './uploadV2HttpContract.ts';
import { checksumHexToBase64, validateTargetPolicy } from './uploadV2Targets.ts';

const ID = '3f2c8a52-8d5e-4b1a-9c3d-0123456789ab';
/**
 * Differs from ID in its last digit only, so a check must compare the whole id to notice it.
 */
const OTHER_ID = '3f2c8a52-8d5e-4b1a-9c3d-0123456789ac';
/**
 * 64 hex digits, the length of a SHA-256 hash. The asset id is also the checksum of the image.
 */
const ASSET = 'a1'.repeat(32);
const HOST = 'assets.example';
/**
 * The same 32 bytes in Base64, the form that the checksum header of the upload uses.
 */
const CHECKSUM = Buffer.from(ASSET, 'hex').toString('base64');

/**
 * Agrees with begin below: 10 bytes, PNG, and a path made of the organization and the asset.
 * Changing one of the two without the other breaks the accepted cases.
 */
const target = {
  url: `https://${HOST}/organizations/org_a/${ASSET}.png?X-Amz-Signature=1`,
  headers: {
    'cache-control': 'public, max-age=31536000, immutable',
    'content-length': '10',
    'content-type': 'image/png',
    'if-none-match': '*',
    'x-amz-checksum-sha256': CHECKSUM,
  },
  expiresInSeconds: 300,
};
/**
 * The refId repeats the board and the node, so a case that changes boardId alone makes the
 * reference invalid.
 */
const begin = {
  protocolVersion: 2,
  boardId: 'board',
  operationId: ID,
  finalizeRequestId: ID,
  expectedAuthorityKind: 'team_member',
  checksumSha256: ASSET,
  sizeBytes: 10,
  mimeType: 'image/png',
  fileExt: 'png',
  reference: { refType: 'board_node', refId: 'board:board:node:node', nodeId: 'node' },
};
/**
 * The fields that a response has to repeat from its request. They are shared by all successful
 * upload responses below.
 */
const ids = { success: true, protocolVersion: 2, uploadId: ID, operationId: ID, finalizeRequestId: ID, assetId: ASSET };
const rights = { authorityKind: 'team_member', organizationId: 'org_a' };
const prepared = { ...ids, ...rights, state: 'prepared', action: { kind: 'put_canonical', target } };
const verified = { ...ids, ...rights, state: 'verified_pending_snapshot', terminal: null, replayed: false };
/**
 * A finalized result has a store, a revision and a reference but no reason. An abandoned one is
 * the opposite.
 */
const finalized = {
  outcome: 'finalized',
  reasonCode: null,
  storeId: ID,
  stateRevision: 4,
  reference: { refType: 'board_node', refId: 'board:board:node:node', nodeId: 'node', assetId: ASSET },
};
const abandoned = { outcome: 'abandoned', reasonCode: 'expired', storeId: null, stateRevision: null, reference: null };
/**
 * The state repeats the outcome of the terminal. The rights are left out, because a response with
 * a result doesn't contain them.
 */
const ended = (terminal: { outcome: string }) => ({ ...ids, state: terminal.outcome, terminal, replayed: false });

/**
 * Returns a function, because toThrow has to make the call itself. Tests that expect a result call
 * it with a second pair of parentheses.
 */
const beginWith = (request: object, answer: unknown) => () =>
  validateHttpExchange.begin({ ...begin, ...request }, answer, { trustedHostnames: [HOST] });

// The accepted cases include an abandoned upload that was requested with another authority. It
// passes because a response with a result has no authority to compare.
describe('requests and responses of the server', () => {
  const pageImage = { refType: 'page_image', refId: `page:p:image:${ASSET}`, pageId: 'p' };
  it.each([
    ['a prepared upload', {}, prepared],
    ['a verified upload', {}, verified],
    ['a finalized upload', {}, ended(finalized)],
    ['an abandoned upload with another authority', { expectedAuthorityKind: 'external_editor' }, ended(abandoned)],
    [
      'a page image of an external editor',
      { reference: pageImage, expectedAuthorityKind: 'external_editor' },
      { ...prepared, authorityKind: 'external_editor' },
    ],
    ['an error', {}, { success: false, protocolVersion: 2, error: { code: 'x', requestId: 'y', stage: 'auth' } }],
  ])('accepts %s and returns the response unchanged', (_case, request, answer) => {
    // toBe compares identity, so a validator that returned a copy would fail here.
    expect(beginWith(request, answer)()).toBe(answer);
  });

  // The first column is the end of the error code. It shows which check refuses the message: the
  // request, the response on its own, or the comparison of the two. The size limit is 20 ×
  // 1,048,576 = 20,971,520 bytes, so the case is one byte over it.
  it.each([
    ['http_request_invalid', 'an unknown key', { extra: 1 }, prepared],
    ['http_request_invalid', 'a board id with a tab', { boardId: 'a\tb' }, prepared],
    ['http_request_invalid', 'a UUID in upper case', { operationId: ID.toUpperCase() }, prepared],
    ['size_invalid', 'an image over 20 MiB', { sizeBytes: 20_971_521 }, prepared],
    ['size_invalid', 'a size as a string', { sizeBytes: '10' }, prepared],
    ['media_invalid', 'an extension that does not match the type', { fileExt: 'jpg' }, prepared],
    ['reference_invalid', 'a reference to another board', { boardId: 'other' }, prepared],
    ['http_success_invalid', 'a response with an unknown key', {}, { ...prepared, extra: 1 }],
    ['exchange_drift', 'another operation', {}, { ...prepared, operationId: OTHER_ID }],
    ['exchange_drift', 'another authority', {}, { ...verified, authorityKind: 'external_editor' }],
    [
      'terminal_invalid',
      'a finalized upload with a reason',
      {},
      ended({ ...finalized, reasonCode: 'expired' } as never),
    ],
    ['terminal_invalid', 'an abandoned upload with a store', {}, ended({ ...abandoned, storeId: ID } as never)],
    [
      'terminal_invalid',
      'the result of another node',
      { reference: { ...begin.reference, nodeId: 'b', refId: 'board:board:node:b' } },
      ended(finalized),
    ],
  ])('throws %s for %s', (code, _case, request, answer) => {
    // With a string, toThrow looks for it anywhere in the message.
    expect(beginWith(request, answer)).toThrow(`team_asset_upload_v2_${code}`);
  });

  it('does not accept "prepared" as a response to verify, and checks the node', () => {
    // The fields are picked one by one, because the request to verify has no checksum, size or
    // reference, and an unknown key would be refused.
    const { protocolVersion, boardId, operationId, finalizeRequestId, expectedAuthorityKind } = begin;
    const request = { protocolVersion, boardId, uploadId: ID, operationId, finalizeRequestId, expectedAuthorityKind };
    const context = { trustedHostnames: [], expectedBoardId: 'board', expectedAssetId: ASSET };
    // The node is a parameter, so that it can be left out. No host is trusted in this context,
    // which doesn't matter here because a verified response contains no URL.
    const verify = (answer: unknown, expectedNodeId?: string) => () =>
      validateHttpExchange.verify(request, answer, { ...context, expectedNodeId });
    expect(verify(verified, 'node')()).toBe(verified);
    // The state is refused by the response validator, before the context is looked at.
    expect(verify(prepared, 'node')).toThrow('team_asset_upload_v2_http_success_invalid');
    // With neither a node nor a page, a result couldn't be tied to its target, so the call fails
    // even though the response is valid.
    expect(verify(verified)).toThrow('team_asset_upload_v2_exchange_context_invalid');
    // The terminal belongs to "node", while the caller expects "other".
    expect(verify(ended(finalized), 'other')).toThrow('team_asset_upload_v2_terminal_invalid');
  });
});

describe('signed URL', () => {
  const context = { organizationId: 'org_a', assetId: ASSET, uploadId: ID, trustedHostnames: [HOST] };
  const media = { fileExt: 'png', mimeType: 'image/png', sizeBytes: 10 };
  // Replaces the URL and single headers of the valid target, so each case differs from it in one
  // place.
  const put = (url: string, surface: 'put_canonical' | 'put_proof' = 'put_canonical', headers = {}) =>
    validateTargetPolicy(
      surface,
      { ...target, url, headers: { ...target.headers, ...headers } },
      { ...context, ...media },
    );
  const path = `/organizations/org_a/${ASSET}.png`;

  // Both URLs lead to the same object: 443 is the default port of HTTPS, and %6f is the letter o.
  // The malformed %zz is accepted here because it is in the query and not in the path. The URL
  // must come back exactly as it was written.
  it.each([`https://${HOST}:443${path}`, `https://${HOST}${path.replace('org_a', '%6frg_a')}?a=%zz`])(
    'reaches the object at %s',
    (url) => expect(put(url).url).toBe(url),
  );

  // "url" stands for a URL that is refused for its form or its host, and "path" for a well-formed
  // URL of the wrong object. A URL parser would resolve .%2E as a parent folder and read the
  // backslash as a slash, so these cases must fail although parsing succeeds. %ff is a correct
  // escape but not valid UTF-8. The last case is the path of a proof, which put_canonical doesn't
  // accept.
  it.each([
    ['url', `http://${HOST}${path}`],
    ['url', `https://user@${HOST}${path}`],
    ['url', `https://${HOST}:444${path}`],
    ['url', `https://${HOST}${path}#part`],
    ['url', `https://other.example${path}`],
    ['url', `https://${HOST}/x/.%2E${path}`],
    ['url', `https://${HOST}/organizations%2Forg_a/${ASSET}.png`],
    ['url', `https://${HOST}/%zz${path}`],
    ['url', `https://${HOST}/%ff${path}`],
    ['url', `https://${HOST}\\${path}`],
    ['path', `https://${HOST}/organizations/org_b/${ASSET}.png`],
    ['path', `https://${HOST}/organizations/org_a/proofs/${ID}/${ASSET}.png`],
  ])('rejects an invalid %s: %s', (part, url) =>
    expect(() => put(url)).toThrow(`team_asset_upload_v2_${part}_invalid`),
  );

  it('accepts the proof of its own upload only, and the exact number of bytes', () => {
    const proof = `https://${HOST}/organizations/org_a/proofs/${ID}/${ASSET}.png`;
    expect(put(proof, 'put_proof').url).toBe(proof);
    // Only the upload id in the path differs, so the proof belongs to another upload.
    expect(() => put(proof.replace(ID, OTHER_ID), 'put_proof')).toThrow('path_invalid');
    // "010" equals 10 as a number, but the header must have the exact text "10".
    expect(() => put(target.url, 'put_canonical', { 'content-length': '010' })).toThrow('headers_invalid');
    expect(checksumHexToBase64(ASSET)).toBe(CHECKSUM);
  });

  // Reading allows more places than uploading: the folder of a user, and the file library of an
  // organization other than the one in the context.
  it('reads the asset from its owner', () => {
    const read = (key: string) =>
      validateTargetPolicy(
        'read',
        { url: `https://${HOST}/${key}`, headers: {}, expiresInSeconds: 60 },
        { ...context, mimeType: 'image/png' },
      );
    expect(read(`users/${ID}/assets/${ASSET}.png`)).toBeTruthy();
    expect(read(`file-library/organizations/org_b/${ASSET}.png`)).toBeTruthy();
    // The extension has to fit the type, and the context says image/png.
    expect(() => read(`organizations/org_a/${ASSET}.jpg`)).toThrow('path_invalid');
  });
});

describe('messages of the pages', () => {
  const onNode = { expectedUserId: ID, boardId: 'board', nodeId: 'node' };
  const start = {
    ...onNode,
    operationId: ID,
    expectedAuthorityKind: 'team_member',
    bytes: new Uint8Array(10),
    mimeType: 'image/png',
    fileExt: 'png',
    geometry: { x: -1.5, y: 0, width: 48, height: 48 },
  };
  // Null in the last column means that the request is accepted. The valid start has a width of
  // exactly 48, and 47.9 is refused. The retry is refused because its new id equals the prior one.
  // "as const" keeps the channel names as literal types, which the lookup in validateIpcRequest
  // needs.
  it.each([
    ['asset:team-upload-v2-start', start, null],
    ['asset:team-upload-v2-start', { ...start, bytes: new Uint8Array() }, 'bytes_invalid'],
    ['asset:team-upload-v2-start', { ...start, geometry: { ...start.geometry, width: 47.9 } }, 'geometry_invalid'],
    ['asset:team-upload-v2-start', { ...start, nodeId: ' node' }, 'ipc_request_invalid'],
    [
      'asset:team-upload-v2-retry-new-operation',
      { ...onNode, priorOperationId: ID, operationId: ID, expectedAuthorityKind: 'team_member' },
      'ipc_request_invalid',
    ],
  ] as const)('%s %#', (channel, request, code) => {
    const check = () => validateIpcRequest[channel](request);
    if (code) expect(check).toThrow(`team_asset_upload_v2_${code}`);
    else expect(check()).toBe(request);
  });

  // Responses to the pages have no success field, and it would be refused as an unknown key.
  const { success: _success, ...operation } = ids;
  // The last two cases are a finalized upload that claims to be retryable, and "prepared", a state
  // that exists in the list of unfinished uploads but not in a status response.
  it.each([
    [{ state: 'verified_pending_snapshot', terminal: null, retryableAsNewOperation: null }, null],
    [{ state: 'finalized', terminal: finalized, retryableAsNewOperation: false }, null],
    [{ state: 'abandoned', terminal: abandoned, retryableAsNewOperation: true }, null],
    [{ state: 'finalized', terminal: finalized, retryableAsNewOperation: true }, 'ipc_response_invalid'],
    [{ state: 'prepared', terminal: null, retryableAsNewOperation: null }, 'ipc_response_invalid'],
  ])('validates the state of an upload: %j', (outcome, code) => {
    const check = () =>
      validateIpcResponse['asset:team-upload-v2-status']({ ...operation, replayed: true, ...outcome });
    if (code) expect(check).toThrow(code);
    else expect(check()).toMatchObject(outcome);
  });

  // The fields that stay the same in each listed upload. The table below supplies those that
  // depend on the state.
  const record = {
    boardId: 'board',
    nodeId: 'node',
    operationId: ID,
    finalizeRequestId: ID,
    assetId: ASSET,
    sizeBytes: 10,
    mimeType: 'image/png',
    fileExt: 'png',
    geometry: start.geometry,
  };
  // The columns are the state, the upload id, the terminal, whether a retry is possible, and
  // whether the record is valid. "remote_prepared" fails for its missing upload id. An
  // acknowledged upload passes only when it is abandoned and retryable.
  it.each([
    ['prepared', null, null, null, true],
    ['remote_prepared', null, null, null, false],
    ['terminal_pending_renderer_ack', ID, finalized, false, true],
    ['renderer_acked', ID, abandoned, true, true],
    ['renderer_acked', ID, abandoned, false, false],
    ['renderer_acked', ID, finalized, true, false],
  ])(
    'validates a listed upload with the state %s %#',
    (state, uploadId, terminal, retryableAsNewOperation, isValid) => {
      const records = [{ ...record, state, uploadId, terminal, retryableAsNewOperation }];
      const check = () => validateIpcResponse['asset:team-upload-v2-recovery-list']({ protocolVersion: 2, records });
      if (isValid) expect(check().records).toBe(records);
      else expect(check).toThrow('team_asset_upload_v2_recovery_record_invalid');
    },
  );

  it('creates the same text for an acknowledgement whatever the order of its keys', () => {
    // The digest uses accountId in place of expectedUserId, and the latter would be an unknown
    // key.
    const { expectedUserId: accountId, ...node } = onNode;
    const input = {
      accountId,
      ...node,
      uploadId: ID,
      operationId: ID,
      finalizeRequestId: ID,
      assetId: ASSET,
      wireProtocolVersion: 2,
      terminal: finalized,
      rendererResult: 'finalized_node_committed',
    };
    const text = serializeAckDigestInput(input);
    // Reverses the outer keys. The terminal keeps its order here.
    expect(serializeAckDigestInput(Object.fromEntries(Object.entries(input).reverse()))).toBe(text);
    // This hash is stored in files, so it must not change.
    expect(createHash('sha256').update(text).digest('hex')).toMatchInlineSnapshot(
      `"51866abd05441c3f51d6f76444a4838e2c4f495eb8087eab7f80e9357b3caab3"`,
    );
    // The terminal is finalized, so a result of an abandoned upload contradicts it.
    expect(() => serializeAckDigestInput({ ...input, rendererResult: 'abandoned_pending_removed' })).toThrow(
      'team_asset_upload_v2_renderer_result_invalid',
    );
  });
});

it('restores the node of a pending image from its template', () => {
  const expected = { nodeId: 'node', boardId: 'board', assetId: ASSET };
  const data = { assetId: ASSET, mimeType: 'image/png', label: 'Sofa' };
  const template = { type: 'referenceNode', id: 'node', style: { width: 200, opacity: 0.5 }, data, zIndex: 3 };
  const node = {
    id: 'node',
    position: { x: 1, y: 2 },
    style: { width: 300 },
    data: { assetId: ASSET, label: 'Image' },
  };
  // The node's own width of 300 wins over the 200 of the template, which only adds the opacity.
  // For the data it is the other way round: the label "Sofa" replaces "Image". The position comes
  // from the node, and zIndex from the template.
  expect(applyTeamImageCopyTemplate(node, { ...expected, copyTemplate: template })).toEqual({
    ...template,
    position: node.position,
    style: { width: 300, opacity: 0.5 },
  });
  // Without a template, the same node object is returned.
  expect(applyTeamImageCopyTemplate(node, expected)).toBe(node);
  // Each value breaks one rule: the type, the board, the image type and the length. The note alone
  // has 131,072 characters, so the JSON text around it exceeds the limit.
  const invalid = [
    { ...template, type: 'mediaNode' },
    { ...template, data: { ...data, boardId: 'other' } },
    { ...template, data: { ...data, mimeType: 'image/gif' } },
    { ...template, note: 'x'.repeat(131_072) },
  ];
  for (const value of invalid) {
    expect(() => validateTeamImageCopyTemplate(value, expected)).toThrow('team_image_copy_template_invalid');
  }
});
