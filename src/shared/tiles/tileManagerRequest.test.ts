/*
 * Tests how loosely structured requests become one fixed form, how the image is read from its data
 * URL and which fields the completion event gets. The same small image of three bytes is used
 * throughout, so the decoded result can be compared exactly. Rejections are checked by error code,
 * because malformed URLs, wrong types and undecodable data are reported differently.
 */
import { describe, expect, it } from 'vitest';
import {
  buildTileManagerCompletedEvent,
  normalizeTileManagerOutput,
  normalizeTileManagerRequest,
  parseImageDataUrl,
} from './tileManagerRequest.ts';

const resultDataUrl = 'data:image/png;base64,AQID';

it('reads requests in all forms that windows send', () => {
  // The spaces around the asset id must be removed, and a history id that is a number must become
  // null instead of text.
  const source = { assetId: ' a ', provenance: 'get_texture', historyId: 7 };
  const nested = { request: { boardId: 'b', source, settings: { tileCols: 3 } }, sourceNodeId: 'n', resultDataUrl };
  // Here the node id is inside the source, while the nested form has it next to the request. Both
  // must lead to the same result.
  const flat = { boardId: 'b', source: { ...source, nodeId: 'n' }, settings: { tileCols: 3 }, resultDataUrl };
  const request = normalizeTileManagerRequest(nested);
  expect(request).toMatchObject({
    boardId: 'b',
    source: { assetId: 'a', nodeId: 'n', provenanceHint: 'get_texture', historyId: null, label: null },
    settings: { tileCols: 3, groutPattern: 'grid' },
    output: { width: 2048, height: 2048, mime: 'image/png' },
    result: { mime: 'image/png', bytes: Uint8Array.of(1, 2, 3), dataUrl: resultDataUrl },
  });
  expect(normalizeTileManagerRequest(flat)).toEqual(request);
  expect(normalizeTileManagerRequest({ snapshot: flat })).toEqual(request);
});

it('returns a square output size that is available', () => {
  expect(normalizeTileManagerOutput({ width: '1024', height: 1024, mime: ' image/webp ' })).toEqual({
    width: 1024,
    height: 1024,
    mime: 'image/webp',
  });
  // Width and height are both available sizes but differ, so neither is used and the default
  // square is returned.
  expect(normalizeTileManagerOutput({ width: 1024, height: 2048 })).toEqual(normalizeTileManagerOutput());
});

describe('result image', () => {
  it('removes spaces from the MIME type', () => {
    expect(parseImageDataUrl('data: image/jpeg ;base64,AQID')).toMatchObject({
      mime: 'image/jpeg',
      dataUrl: 'data:image/jpeg;base64,AQID',
    });
    // A type that consists of a space passes the position check and becomes PNG after trimming.
    // With nothing at all before the semicolon, the URL is rejected, as the cases below show.
    expect(parseImageDataUrl('data: ;base64,AQID').mime).toBe('image/png');
  });

  it.each([
    [undefined, 'invalid_result_data_url'],
    ['data:;base64,AQID', 'invalid_result_data_url'],
    ['data:image/png;base64,', 'invalid_result_data_url'],
    ['data:image/png;charset=x;base64,AQID', 'invalid_result_data_url'],
    ['data:image/png;base64,AQ\nID', 'invalid_result_data_url'],
    ['data:IMAGE/PNG;base64,AQID', 'invalid_result_mime'],
    ['data:text/html;base64,AQID', 'invalid_result_mime'],
    ['data:image/png;base64,=', 'empty_result_image'],
    ['data:image/png;base64,AQ!D', 'empty_result_image'],
  ])('rejects %j with %s', (dataUrl, code) => {
    expect(() => parseImageDataUrl(dataUrl)).toThrow(expect.objectContaining({ code, message: code }));
  });
});

it('creates an event that contains the place of the result', () => {
  // Without a `source` object, the ids are taken from the top level of the payload.
  const request = normalizeTileManagerRequest({ boardId: 'b', sourceAssetId: 's', sourceNodeId: 'n', resultDataUrl });
  const event = buildTileManagerCompletedEvent({
    request,
    payload: {},
    assetId: 'result',
    finalPath: null,
    historyId: 'h',
  });
  // With no temporary id in the payload, the field is null, and the asset id serves as the task
  // id.
  expect(event).toMatchObject({ tempTaskId: null, taskId: 'result', sourceAssetId: 's', boardId: 'b' });
});
