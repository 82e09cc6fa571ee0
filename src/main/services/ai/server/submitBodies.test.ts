/*
 * Checks the body builders with one table. Each row runs a builder on a request and compares the
 * whole result, so a field too many fails just like a missing one. The rows cover personal and
 * team requests as well as blank, malformed and surplus values.
 */
import { expect, it } from 'vitest';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import * as bodies from './submitBodies.ts';

const TEAM = { ownerScope: 'organization', organizationId: 'org', projectId: 'project' };
/**
 * Merged into every request. None of these fields may turn up in a body, so each row also proves
 * that unlisted keys are dropped.
 */
const PRIVATE = { ownerUserId: 'user', expectedAccountScope: { userId: 'user', generation: 1 }, anythingElse: 1 };
/**
 * The surplus key `more` shows that a personal request copies only width and height from
 * `imageSize`.
 */
const GPT = { quality: 'high', size: '2K', background: 'auto', imageSize: { width: 8, height: 6, more: 1 } };

/**
 * A row holds the title, the builder, the request and the expected body. For example,
 * `dilatePixels` "12.5" must arrive as the number 13, while `dimensions: null` must vanish.
 */
const CASES: [string, bodies.BodyBuilder, LooseRecord, LooseRecord][] = [
  [
    'a personal video keeps its waiting node here',
    bodies.buildVideoSubmitBody,
    { jobId: 'j', tempTaskId: 't', referenceAssetIds: [' a ', ' ', 3], promptSummary: '' },
    { jobId: 'j', referenceAssetIds: ['a', '', ''], options: {} },
  ],
  [
    'a team video does not',
    bodies.buildVideoSubmitBody,
    { ...TEAM, jobId: 'j', tempTaskId: 't', operationId: 'other', referenceAssetIds: [] },
    { ...TEAM, operationId: 'j', tempTaskId: 't', jobId: 'j', options: {} },
  ],
  [
    'magic erase',
    bodies.buildMagicEraseSubmitBody,
    { jobId: ' ', dilatePixels: '12.5', dimensions: null, regions: 'none' },
    { dilatePixels: 13, outputWasDownscaled: false },
  ],
  [
    'an upscale has an operation id of its own',
    bodies.buildUpscalerSubmitBody,
    { ...TEAM, jobId: 'j', operationId: 'o', optionId: '2k' },
    { ...TEAM, operationId: 'o', jobId: 'j', optionId: '2k' },
  ],
  [
    'a texture names its variant',
    bodies.buildTextureSubmitBody,
    { featureVariant: ' ', textureFeatureVariant: 'get_texture', historyType: 'H' },
    { featureVariant: 'get_texture', historyType: 'H' },
  ],
  [
    'a seamless texture leaves that to its route',
    bodies.buildSeamlessTextureSubmitBody,
    { jobId: 'j', featureVariant: 'v', texturePipeline: 'p', historyType: 'H' },
    { jobId: 'j' },
  ],
  [
    'a model of several views',
    bodies.buildThreeDSubmitBody,
    { viewAssetIds: { left: ' l ', back: '', top: 't' } },
    { viewAssetIds: { left: 'l' }, options: {} },
  ],
  ['a model of one view', bodies.buildThreeDSubmitBody, { viewAssetIds: { top: 't' } }, { options: {} }],
  [
    'text to image',
    bodies.buildTextToImageSubmitBody,
    { prompt: ' p ', modelId: 'gpt-image-2.5-flare', ...GPT },
    { prompt: 'p', model: 'gpt-image-2.5-flare', ...GPT, imageSize: { width: 8, height: 6 } },
  ],
  [
    'text to image on a team board',
    bodies.buildTextToImageSubmitBody,
    { ...TEAM, prompt: ' p ', modelId: 'gpt-image-2.5-flare', tempTaskId: 't', ...GPT },
    { ...TEAM, prompt: ' p ' },
  ],
  [
    'text to image of other models',
    bodies.buildTextToImageSubmitBody,
    { model: 'flux-schnell', ...GPT },
    { model: 'flux-schnell' },
  ],
  ['segmentation', bodies.buildFalSamBody, { imgW: '2.5', imgH: 'wide' }, { elements: [], imgW: 2.5 }],
  [
    'conversion for a team',
    bodies.buildThreeDConversionBody,
    { format: ' OBJ ', conversionId: 'c', teamScope: { ...TEAM, boardId: 'b', accountUserId: 'user' } },
    { ...TEAM, boardId: 'b', conversionId: 'c', format: 'obj' },
  ],
];

it.each(CASES)('sends exactly the fields that the server reads: %s', (_name, build, request, body) => {
  // The row is spread last, so its own fields win over the shared ones. `toStrictEqual` also fails
  // on a key whose value is undefined, which `toEqual` would ignore.
  expect(build({ ...PRIVATE, ...request })).toStrictEqual(body);
});
