/*
 * Runs the real engine thread on small generated pictures and checks single pixels of the results.
 * Most tests draw a room, change a known area, let the engine find the change as a mask, and some
 * then compose that mask over the input again. The tests share one thread, which is closed at the
 * end. Colors and positions are chosen so that the expected bytes can be calculated by hand.
 */
import sharp from 'sharp';
import { afterAll, expect, test } from 'vitest';
import { createLayerEngineThread } from './engine/layerEngineThread.ts';

const engine = createLayerEngineThread();
// Also ends the thread that the last test has started anew.
afterAll(() => engine.close());

const frame = { width: 480, height: 320 };
/**
 * The whole frame as a region for extract, of which a test overrides single fields.
 */
const FULL = { ...frame, left: 0, top: 0 };

/** An image with many edges, like a photo of a room. */
function room(extra = ''): Buffer {
  // The positions are calculated, not random, so each call draws the same room. Box 1, for
  // example, is at x 67 and y 41, measures 23 by 16 pixels and has the color 97, 97, 117.
  const boxes = Array.from({ length: 90 }, (_, i) => {
    const [x, y, gray] = [(i * 67) % 470, (i * 41) % 310, 60 + ((i * 37) % 150)];
    return `<rect x="${x}" y="${y}" width="${14 + (i % 5) * 9}" height="${10 + (i % 7) * 6}" fill="rgb(${gray},${gray},${gray + 20})"/>`;
  });
  // The extra shapes come last and therefore cover the boxes.
  return Buffer.from(
    `<svg width="480" height="320"><rect width="480" height="320" fill="#8a8f96"/>${boxes.join('')}${extra}</svg>`,
  );
}

const png = (svg: Buffer) => sharp(svg).removeAlpha().png().toBuffer();
/**
 * The color is 192, 32, 16 in bytes. The sofa spans 180 to 290 across and 120 to 200 down, so its
 * center is at 235, 160.
 */
const SOFA = '<rect x="180" y="120" width="110" height="80" fill="#c02010"/>';
/**
 * Its center is at 415, 55, well away from the sofa.
 */
const LAMP = '<rect x="380" y="20" width="70" height="70" fill="#10a040"/>';

/**
 * Converts any picture to three bytes for each pixel, including gray masks, because the offsets in
 * `at` depend on it. In a picture 480 pixels wide, the pixel at 20, 20 starts at byte (20 * 480 +
 * 20) * 3 = 28860.
 */
async function pixelsOf(picture: Uint8Array) {
  const { data, info } = await sharp(picture)
    .autoOrient()
    .removeAlpha()
    .toColourspace('srgb')
    .raw()
    .toBuffer({ resolveWithObject: true });
  return {
    at: (x: number, y: number) => [...data.subarray((y * info.width + x) * 3, (y * info.width + x) * 3 + 3)],
    info,
  };
}

test('turns a slightly shifted result into a layer that contains only its changes', async () => {
  const input = await png(room());
  // The model has shifted the whole image by 6 pixels, which leaves a strip at its edge.
  const edited = await png(room(SOFA));
  // Cuts off the 6 left columns, which moves the content to the left, and fills the 6 columns on
  // the right with copies of the last one.
  const shifted = await sharp(edited)
    .extract({ ...FULL, left: 6, width: 474 })
    .extend({ right: 6, extendWith: 'copy' })
    .png()
    .toBuffer();
  const layer = await engine.analyzeLayer({ inputBuffer: input, resultBuffer: shifted, frame });
  expect(layer).toMatchObject({ sizeRule: 'same', frame, empty: false, report: { driftApplied: true, intent: false } });
  // The shift is a fraction of the frame width, here -0.0125. Two digits allow a deviation of
  // 0.005, which is 2.4 pixels.
  expect(layer.align.tx).toBeCloseTo(-6 / 480, 2);

  const shown = { resultBuffer: shifted, maskBuffer: layer.maskPng, align: layer.align };
  const base = { baseBuffer: input, baseMime: 'image/png', frame };
  const composite = await engine.composeLayers({ ...base, layers: [shown] });
  const [before, after] = [await pixelsOf(input), await pixelsOf(composite.buffer)];
  // The exact color of the sofa shows that the layer is fully opaque at its center.
  expect(after.at(235, 160)).toEqual([192, 32, 16]);
  // These points are outside the sofa, so they must keep the exact bytes of the input although the
  // result was shifted.
  for (const [x, y] of [
    [20, 20],
    [460, 300],
    [150, 60],
    [320, 250],
  ] as const)
    expect(after.at(x, y)).toEqual(before.at(x, y));

  // At half opacity, red must be the mean of the input and the 192 of the sofa. A difference of 1
  // is allowed for rounding.
  const half = await pixelsOf((await engine.composeLayers({ ...base, layers: [{ ...shown, opacity: 0.5 }] })).buffer);
  const [red = 0] = before.at(235, 160);
  expect(Math.abs((half.at(235, 160)[0] ?? 0) - (red + 192) / 2)).toBeLessThanOrEqual(1);
  const hidden = await engine.composeLayers({ ...base, layers: [{ ...shown, hidden: true }] });
  expect((await pixelsOf(hidden.buffer)).at(235, 160)).toEqual(before.at(235, 160));
});

test('limits a layer to the shapes that touch the marks, unless the request is open', async () => {
  const [input, result] = await Promise.all([png(room()), png(room(SOFA + LAMP))]);
  // The white mark lies inside the sofa and is smaller than it. The lamp doesn't touch it.
  const mark = '<rect width="480" height="320"/><rect x="200" y="130" width="60" height="50" fill="#fff"/>';
  const intentMaskBuffer = await png(Buffer.from(`<svg width="480" height="320">${mark}</svg>`));
  const request = { inputBuffer: input, resultBuffer: result, frame, intentMaskBuffer };
  const shown = async (open: boolean) => {
    const { maskPng } = await engine.analyzeLayer({ ...request, open });
    const mask = await pixelsOf(maskPng);
    // The first value belongs to the sofa and the second to the lamp. A gray level above 200
    // counts as shown.
    return [mask.at(230, 160), mask.at(415, 55)].map(([gray = 0]) => gray > 200);
  };
  // The whole change of the sofa may stay, but the lamp may appear only in an open request.
  expect(await shown(false)).toEqual([true, false]);
  expect(await shown(true)).toEqual([true, true]);
});

test('recognizes a new color on a marked wall as a change, however large the wall is', async () => {
  // The wall takes up 170 of 320 rows, which is more than half of the picture. In the result its
  // opacity is 0.7, so the edges of the boxes still show through the new color.
  const wall = (fill: string, opacity = 1) =>
    `<rect width="480" height="170" fill="${fill}" fill-opacity="${opacity}"/>`;
  const mark = `<svg width="480" height="320"><rect width="480" height="320"/>${wall('#fff')}</svg>`;
  const { maskPng } = await engine.analyzeLayer({
    inputBuffer: await png(room()),
    resultBuffer: await png(room(wall('#1f5a47', 0.7))),
    intentMaskBuffer: await png(Buffer.from(mark)),
    frame,
  });
  const mask = await pixelsOf(maskPng);
  // Each column is measured on the wall at row 80 and below it at row 280, so the expected values
  // alternate.
  const levels = [20, 240, 460].flatMap((x) => [mask.at(x, 80)[0] ?? 0, mask.at(x, 280)[0] ?? 0]);
  expect(levels.map((level) => level > 127)).toEqual([true, false, true, false, true, false]);
});

// A scale of 1.6 turns 480 by 320 into 768 by 512, and the frame grows to that size unless the
// request asks to fit. The last case passes an unchanged picture, so its coverage of 1 comes from
// the `whole` option and not from a difference.
test.each([
  ['the picture itself', 1, {}, { empty: true, coverage: 0, sizeRule: 'same', frame }],
  [
    'a much larger result',
    1.6,
    {},
    { empty: false, coverage: 1, sizeRule: 'result_full', frame: { width: 768, height: 512 } },
  ],
  [
    'a much larger result that is to fit',
    1.6,
    { sizeChoice: 'fit' as const },
    { empty: true, sizeRule: 'same', frame },
  ],
  ['a change of light', 1, { whole: true }, { empty: false, coverage: 1, report: { whole: true } }],
])(
  '%s',
  async (_, scale, options, expected) => {
    const input = await png(room());
    // At a scale of 1, the result has the very same bytes as the input. Otherwise only the width
    // is given, and sharp keeps the proportions.
    const resultBuffer =
      scale === 1
        ? input
        : await sharp(input)
            .resize(480 * scale)
            .png()
            .toBuffer();
    expect(await engine.analyzeLayer({ inputBuffer: input, resultBuffer, frame, ...options })).toMatchObject(expected);
  },
  60_000,
);

test('composes rotated photographs upright, and refuses frames that are too large', async () => {
  // The stored pixels are 320 by 480. Orientation 6 tells readers to turn them clockwise by 90
  // degrees, which cancels the rotation here and gives 480 by 320 again.
  const photo = await sharp(await png(room()))
    .rotate(-90)
    .withMetadata({ orientation: 6 })
    .jpeg()
    .toBuffer();
  // Without layers, the composite is just the base, so its size shows whether the orientation was
  // applied.
  const composite = await engine.composeLayers({ baseBuffer: photo, baseMime: 'image/jpeg', frame });
  expect(composite).toMatchObject({ ...frame, mime: 'image/jpeg' });
  expect((await pixelsOf(composite.buffer)).info).toMatchObject(frame);
  // This frame has 40,005,000 pixels. The request must fail with a code that callers can
  // recognize, even though it comes from another thread.
  const large = { baseBuffer: photo, baseMime: 'image/jpeg', frame: { width: 8001, height: 5000 } };
  await expect(engine.composeLayers(large)).rejects.toMatchObject({ code: 'layer_frame_too_large' });
});

test('keeps the transparent background of a cut-out below a layer', async () => {
  const chair = (fill: string) => `<rect x="160" y="100" width="160" height="120" fill="${fill}"/>`;
  const cutOut = (content: string) => sharp(Buffer.from(`<svg width="480" height="320">${content}</svg>`));
  // Lossless, so that compression can't change the colors that are compared.
  const baseBuffer = await cutOut(chair('#2040a0')).webp({ lossless: true }).toBuffer();
  // The model returns the chair on a background of its own.
  const resultBuffer = await cutOut(chair('#c02010')).flatten({ background: '#f4f4f4' }).png().toBuffer();
  const intentMaskBuffer = await cutOut(chair('#fff')).flatten({ background: '#000' }).png().toBuffer();
  const request = { inputBuffer: baseBuffer, resultBuffer, intentMaskBuffer, frame };
  const { maskPng, align } = await engine.analyzeLayer(request);
  const layers = [{ resultBuffer, maskBuffer: maskPng, align }];
  const { buffer, mime } = await engine.composeLayers({ baseBuffer, baseMime: 'image/webp', frame, layers });
  // The base is WebP, but this composite with transparency is a PNG.
  expect(mime).toBe('image/png');
  const colorAt = async (left: number, top: number) => [
    ...(await sharp(buffer).extract({ left, top, width: 1, height: 1 }).raw().toBuffer()),
  ];
  // The chair has the color of the result and is opaque, while the corner stays transparent
  // although the result has a light background there.
  expect(await colorAt(240, 160)).toEqual([192, 32, 16, 255]);
  expect((await colorAt(20, 20))[3]).toBe(0);

  // Results can be transparent themselves.
  const cut = { resultBuffer: await cutOut(chair('#c02010')).png().toBuffer(), maskBuffer: null, align };
  // Without a mask, the transparency of the result itself has to be respected. Both chairs cover
  // the same area, so the surroundings must stay transparent.
  const whole = await engine.composeLayers({ baseBuffer, baseMime: 'image/webp', frame, layers: [cut] });
  const { isOpaque } = await sharp(whole.buffer).stats();
  expect(isOpaque).toBe(false);
});

// Otherwise, parts of the result would fill the transparent areas.
test('measures no drift at the edges of transparent areas', async () => {
  // The two cushions and the curved sofa give the picture inner edges besides its outline against
  // the transparent area.
  const cushion = (x: number) => `<rect x="${x}" y="150" width="80" height="40" fill="#b09070"/>`;
  const sofa = `<path d="M120 120q120-60 240 0l30 100h-300z" fill="#a08060"/>${cushion(150)}${cushion(250)}`;
  const cutOut = (content: string) =>
    sharp(Buffer.from(`<svg width="480" height="320">${sofa}${content}</svg>`))
      .png()
      .toBuffer();
  // The background becomes black, as if the model had filled it. The shapes themselves aren't
  // moved, so any drift that is measured would be false.
  const resultBuffer = await sharp(await cutOut('<rect x="200" y="150" width="60" height="50" fill="#c02010"/>'))
    .flatten({ background: '#000' })
    .toBuffer();
  const { report } = await engine.analyzeLayer({ inputBuffer: await cutOut(''), resultBuffer, frame });
  expect(report.driftPixels).toBeLessThan(2);
});

test('starts a new thread for a request that arrives while the idle thread ends', async () => {
  const baseBuffer = await png(room());
  const compose = () => engine.composeLayers({ baseBuffer, baseMime: 'image/png', frame });
  // Starts the thread and waits until it is idle again, so that there is one to close.
  await compose();
  // Deliberately not awaited: the next request has to arrive while the thread is still ending.
  void engine.close();
  await expect(compose()).resolves.toMatchObject(frame);
});
