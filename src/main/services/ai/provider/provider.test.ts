/*
 * Checks the provider helpers together, from reading image sizes to judging errors. Small pictures
 * are made with sharp and passed through the real resizing and upload code, while a fake fal
 * client and a fake download replace the network. Expected sizes and numbers are written out, so a
 * change in rounding, numbering or the order of uploads shows up as a failed comparison. The later
 * tests use plain objects to fix which policy, request id or error field wins when several are
 * possible.
 */
import sharp from 'sharp';
import { describe, expect, it, test, vi } from 'vitest';
import { extractFalImage, extractFalVideo, pickFalRequestMetadata } from './falAnswers.ts';
import { resolveFalGptImage2FallbackOptions } from './falOptions.ts';
import { extractGeminiRestResponseMetadata } from './geminiAnswers.ts';
import { buildGeminiEditPayload } from './geminiEdit.ts';
import { createGptImageEditing, getFalGptImage2FallbackPlan } from './gptImageEdit.ts';
import { buildFalFallbackImageUrls, type FalClient, sanitizeFalUploadFileName } from './imageTransfer.ts';
import { readPictureSize } from './pictureSize.ts';
import { getFriendlyRenderErrorMessage, isRetryableRenderProviderError } from './providerErrors.ts';
import { normalizeProviderRequestIds, pickProviderRequestId } from './providerMetadata.ts';
import { buildFalGptImage2FallbackPrompt, buildReferenceContactSheetDataUrl } from './referenceTexts.ts';
import { buildRenderAspectProviderOutput, resolveSourceImageInfo } from './renderConfig.ts';
import {
  resizeImageBase64ForLongEdge,
  resizeImageBase64ToDimensions,
  restoreProviderInputPadding,
} from './resizePicture.ts';

/**
 * Three channels mean no transparency, so a test that needs an alpha channel has to add it.
 */
async function picture(width: number, height: number, format: 'png' | 'jpeg' | 'webp' = 'png'): Promise<Buffer> {
  const made = sharp({ create: { width, height, channels: 3, background: '#c08040' } });
  return made.toFormat(format).toBuffer();
}
const base64 = async (width: number, height: number) => (await picture(width, height)).toString('base64');

describe('the size of an image', () => {
  it.each(['png', 'jpeg', 'webp'] as const)('is read from the first bytes of a %s', async (format) => {
    const bytes = await picture(1920, 1080, format);
    expect(readPictureSize(bytes)).toEqual({ width: 1920, height: 1080 });
    // Twenty bytes are too few for each format: the PNG reader wants 24 and the WebP reader 30,
    // and the JPEG has no complete frame header by then. A cut file must give null, not an error
    // or a wrong size.
    expect(readPictureSize(bytes.subarray(0, 20))).toBeNull();
  });

  it('is read from lossless and extended WebP', async () => {
    // The pipeline is cloned for the first output, so that its lossless setting doesn't carry over
    // to the second.
    const plain = sharp(await picture(100, 60));
    expect(readPictureSize(await plain.clone().webp({ lossless: true }).toBuffer())).toEqual({
      width: 100,
      height: 60,
    });
    // Transparency in a lossy WebP needs the extended container, which stores the size in other
    // bytes than the simple forms do.
    const transparent = plain.ensureAlpha(0.5).webp({ quality: 50 });
    expect(readPictureSize(await transparent.toBuffer())).toEqual({ width: 100, height: 60 });
  });

  it('comes from the image, and the ratio from the request', async () => {
    // The picture is square, so a ratio of 1.5 in the result can only come from the policy.
    const requestPolicy = { output: { sourceAspectRatio: 1.5 } };
    const info = resolveSourceImageInfo({ sourceBase64: await base64(1000, 1000), requestPolicy });
    expect(info).toEqual({ width: 1000, height: 1000, aspectRatio: 1.5 });
  });

  it('is compared with the requested size', async () => {
    // At 2K the long side is 2048, and 2048 / (16 / 9) gives a height of 1152. The actual picture
    // has the ratio 2048 / 1024 = 2, which is 0.222222 more than 1.777778.
    const report = buildRenderAspectProviderOutput({
      sourceInfo: { width: 1920, height: 1080, aspectRatio: 16 / 9 },
      requestedSize: '2K',
      actualBuffer: await picture(2048, 1024),
    });
    expect(report).toMatchObject({
      expectedWidth: 2048,
      expectedHeight: 1152,
      actualAspectRatio: 2,
      aspectRatioDelta: 0.222222,
    });
  });
});

test('crops the padding of a source from the result without leaving a pixel of it', async () => {
  // The result is twice as large as the canvas, so the crop doubles too: y goes from 128 to 256
  // and the height from 768 to 1536.
  const paddingMetadata = {
    canvasSize: { width: 1024, height: 1024 },
    cropRect: { x: 0, y: 128, width: 1024, height: 768 },
  };
  const restored = await restoreProviderInputPadding({ base64: await base64(2048, 2048), paddingMetadata });
  expect(restored.metadata).toMatchObject({ restoredCropRect: { x: 0, y: 256, width: 2048, height: 1536 } });
  expect(readPictureSize(restored.buffer)).toEqual({ width: 2048, height: 1536 });
  // At half size the edges fall between pixels. The start, 16.5, is rounded up to 17 and the end,
  // 33.5, down to 33, which leaves 16 pixels; rounding outwards would keep a line of padding.
  const odd = { canvasSize: { width: 100, height: 100 }, cropRect: { x: 33, y: 33, width: 34, height: 34 } };
  const inwards = await restoreProviderInputPadding({ base64: await base64(50, 50), paddingMetadata: odd });
  expect(inwards.metadata).toMatchObject({ restoredCropRect: { x: 17, y: 17, width: 16, height: 16 } });
  // Without metadata there is nothing to crop, and the call reports that instead of failing.
  expect(await restoreProviderInputPadding({ base64: 'AAAA' })).toMatchObject({
    restored: false,
    metadata: { skippedReason: 'missing_padding_metadata' },
  });
});

test('returns an image that cannot be resized unchanged, with the reason', async () => {
  const data = await base64(400, 300);
  expect(await resizeImageBase64ForLongEdge({ data, targetLongEdge: 200 })).toMatchObject({
    width: 200,
    height: 150,
    scale: 0.5,
  });
  // Enlarging has to be asked for: without allowUpscale a target of 800 leaves the picture at 400.
  expect(await resizeImageBase64ForLongEdge({ data, targetLongEdge: 800 })).toMatchObject({
    width: 400,
    resized: false,
  });
  // Data that isn't an image gives a reason in the result instead of a rejected promise.
  expect(await resizeImageBase64ForLongEdge({ data: 'bm90aGluZw==', targetLongEdge: 800 })).toMatchObject({
    skippedReason: 'decode_failed',
  });
  expect(await resizeImageBase64ToDimensions({ data, width: 0, height: 100 })).toMatchObject({
    data,
    skippedReason: 'invalid_target_dimensions',
  });
  // Both the data and the width are invalid here, which fixes the order of the checks: the empty
  // image is reported first.
  expect(await resizeImageBase64ToDimensions({ data: '', width: 0, height: 100 })).toMatchObject({
    skippedReason: 'empty_image',
  });
});

describe('the images of an edit', () => {
  // Only the upload differs between the tests. The subscribe call answers with one image and the
  // id r1, which is enough for an edit to finish.
  const falThat = (upload: (file: File) => Promise<string>): FalClient => ({
    config: vi.fn(),
    storage: { upload },
    subscribe: vi.fn(async () => ({ data: { images: [{ url: 'https://fal.example/result.png' }] }, requestId: 'r1' })),
  });
  const references = async (count: number) =>
    Promise.all(
      Array.from({ length: count }, async (_, index) => ({ data: await base64(100, 80), label: `Lamp #${index}` })),
    );

  it('are uploaded one by one when uploading their contact sheet fails', async () => {
    const upload = vi.fn(async (file: File) => {
      // The sheet is the only SVG among the uploads, so this refuses it and accepts the single
      // pictures.
      if (file.name.endsWith('.svg')) throw new Error('too large');
      return `https://fal.example/${file.name}`;
    });
    // Three references are the smallest number for which a sheet is tried; with two, the failing
    // branch would never run.
    const request = { sourceBase64: await base64(100, 80), refImages: await references(3), useContactSheet: true };
    expect(await buildFalFallbackImageUrls(falThat(upload), request)).toMatchObject({
      contactSheet: false,
      imageUrls: ['source_image.png', 'Lamp_0.png', 'Lamp_1.png', 'Lamp_2.png'].map(
        (name) => `https://fal.example/${name}`,
      ),
    });
  });

  it('have the same size: a drawing is stretched over the enlarged source', async () => {
    const sizes: unknown[] = [];
    const fal = falThat(async (file) => {
      // The size is read from the uploaded file itself, so the test sees what fal would receive
      // and in which order.
      sizes.push(readPictureSize(new Uint8Array(await file.arrayBuffer())));
      return 'https://fal.example/picture';
    });
    const fetchImage = async () => ({ base64: 'AAAA', mime: 'image/png' });
    const { processSimpleGptEdit } = createGptImageEditing({ fal, fetchImage });
    // The source is enlarged from 512 x 384 to 1024 x 768. The square drawing of 300 x 300 is
    // stretched to the same size, although that changes its proportions. The prefix also shows
    // that a data URL is accepted as the source.
    const source = `data:image/png;base64,${await base64(512, 384)}`;
    const made = await processSimpleGptEdit(source, await base64(300, 300), 'Blue sofa', 'key');
    expect(sizes).toEqual([
      { width: 1024, height: 768 },
      { width: 1024, height: 768 },
    ]);
    // The type comes from the fake download and the id from the fake answer, so both have to pass
    // through to the result.
    expect(made).toMatchObject({ mime: 'image/png', quality: 'medium', requestId: 'r1' });
    expect(fal.config).toHaveBeenCalledWith({ credentials: 'key' });
  });

  it.each([
    ['Kitchen view #2 (final).png', 1, 'Kitchen_view_2_final_.png.png'],
    ['', 3, 'image_3.png'],
    ['거실', 2, 'image_2.png'],
    ['x'.repeat(100), 1, `${'x'.repeat(80)}.png`],
  ])('have file names that every storage accepts: %s', (label, index, name) => {
    expect(sanitizeFalUploadFileName(label, index)).toBe(name);
  });

  it('are described to the model in the order in which they are sent', () => {
    // The source is image 1, so the first reference is image 2 and the second is image 3. The name
    // floor_ref_2 counts among the references only.
    const refImages = [
      { role: 'request-reference', requestIndex: 2 },
      { role: 'surface-reference', surfaceId: 'floor' },
    ];
    const lines = buildFalGptImage2FallbackPrompt({ prompt: 'Oak', refImages }).split('\n\n');
    expect(lines.slice(1, 3)).toEqual([
      'Attached image 2: request_2_ref. Use only for edit request 2.',
      'Attached image 3: floor_ref_2. Use as a Concept Generator material and style reference for the floor surface.',
    ]);
    // The user's own text comes last, after the descriptions of the images.
    expect(lines.at(-1)).toBe('Oak');
  });

  it('make a valid contact sheet whatever their labels contain', async () => {
    // These characters have a meaning in XML. If they weren't escaped, the SVG would be malformed
    // and sharp couldn't read its size.
    const refs = (await references(4)).map((image) => ({ ...image, label: '<b>&"' }));
    const sheet = buildReferenceContactSheetDataUrl(refs);
    const bytes = Buffer.from(String(sheet).split(',')[1] ?? '', 'base64');
    expect(await sharp(bytes).metadata()).toMatchObject({ width: 1080, height: 600 });
    // One reference alone doesn't make a sheet.
    expect(buildReferenceContactSheetDataUrl(refs.slice(1, 2))).toBeNull();
  });
});

test('tries another provider only when the request allows it', () => {
  // The source only has to be non-empty for the plan, so any word will do. A null result means
  // that the fallback is allowed.
  const planFor = (fallbackPolicy: object, provider = 'gemini', key: string | null = 'key') =>
    getFalGptImage2FallbackPlan({ fallbackPolicy }, provider, 'picture', key).skippedReason;
  expect(planFor({ enabled: true, fallbackAllowed: true })).toBeNull();
  expect(planFor({ enabled: true, fallbackAllowed: true }, 'openai')).toBe('provider_not_supported');
  expect(planFor({ enabled: true })).toBe('fallback_blocked');
  expect(planFor({ enabled: true, fallbackSkippedReason: 'quota' })).toBe('quota');
  expect(planFor({ enabled: true, fallbackAllowed: true }, 'gemini', null)).toBe('fal_api_key_missing');
  // The size is accepted in lower case and normalized to '4K', which sets the long edge to 3840.
  expect(resolveFalGptImage2FallbackOptions({ requestedTier: 'Performance', requestedSize: '4k' })).toMatchObject({
    quality: 'high',
    requestedSize: '4K',
    inputResizeLongEdge: 3840,
    falImageSize: 'auto',
  });
});

test('finds the request metadata wherever a provider puts it', () => {
  // An image may be a bare address instead of an object; what it doesn't tell becomes null.
  expect(extractFalImage({ data: { images: ['https://a'] } })).toEqual({
    url: 'https://a',
    mime: null,
    width: null,
    height: null,
  });
  // Zero is treated differently by field: a width of 0 is no usable size and becomes null, while a
  // duration of 0 is kept.
  expect(extractFalVideo({ output: { videos: [{ url: 'https://v', width: 0, duration: 0, size: 9 }] } })).toMatchObject(
    {
      width: null,
      duration: 0,
      fileSize: 9,
    },
  );
  // Both levels carry an id, and the outer one wins.
  expect(pickFalRequestMetadata({ request_id: 'top', data: { falRequestId: 'inner' } })).toMatchObject({
    falRequestId: 'top',
  });
  // The first candidate has no id, so the search goes on to the next and into its headers. Headers
  // compares names without regard to case.
  expect(pickProviderRequestId({}, { headers: new Headers({ 'X-Request-Id': 'h' }) })).toBe('h');
  // A single known id fills all three fields, so a reader can rely on any of them.
  expect(normalizeProviderRequestIds({ falRequestId: 'f' })).toEqual({
    requestId: 'f',
    providerRequestId: 'f',
    falRequestId: 'f',
  });
  // Headers may also come as a list of pairs. The id is found despite the capitals, and the
  // reported key keeps its spelling.
  const headers = [['X-Goog-Request-Id', 'g']];
  expect(extractGeminiRestResponseMetadata({}, headers)).toMatchObject({
    requestId: 'g',
    headerKeys: ['X-Goog-Request-Id'],
  });
});

test('does not send guides to Gemini that only an analysis needs, but counts them', () => {
  // The mask comes first on purpose: it must not be sent, yet the reference after it has to remain
  // reference_2.
  const refImages = [
    { role: 'analysis-edit-mask', data: 'x' },
    { role: 'reference', data: 'data:image/png;base64,AAAA' },
  ];
  const { request } = buildGeminiEditPayload({ sourceBase64: 'data:image/png;base64,BBBB', refImages, prompt: 'Oak' });
  const [content] = request.contents;
  // The first two parts are the prompt and the text about the source, so the comparison starts at
  // the source picture.
  expect(content?.parts.slice(2)).toEqual([
    { inlineData: { mimeType: 'image/png', data: 'BBBB' } },
    { text: 'Attached image: reference_2. Use as supporting reference only when relevant.' },
    { inlineData: { mimeType: 'image/png', data: 'AAAA' } },
  ]);
});

// A status field of 503 makes an error temporary, but the same digits in a message don't. Words
// such as Unavailable are matched without regard to case.
test.each([
  [{ status: 503 }, true],
  [new Error('The model is Unavailable'), true],
  [new TypeError('fetch failed'), true],
  [new Error('Request 503 was refused'), false],
  [new Error('Prompt blocked'), false],
])('%o is temporary: %s', (error, isTemporary) => {
  expect(isRetryableRenderProviderError(error)).toBe(isTemporary);
  // An error that isn't temporary keeps its own message, so the user sees the actual cause.
  if (!isTemporary) expect(getFriendlyRenderErrorMessage(error)).toBe((error as Error).message);
});
