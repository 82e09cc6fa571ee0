/*
 * Runs prepareSeamlessRegion on generated PNG images, with a stub in place of the detection. The
 * table covers crops and rejections and compares only the listed fields of each result. A separate
 * case reads pixels back to prove that corners given in a mixed order are sorted and the surface
 * is not mirrored. The last case checks that unreadable data ends before detection.
 */
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { prepareSeamlessRegion } from './seamlessRegion.ts';

/** Red on the left, blue on the right. */
async function twoColors(width: number, height: number): Promise<Uint8Array> {
  const half = { create: { width: width / 2, height, channels: 3 as const, background: '#0000ff' } };
  const blue = await sharp(half).png().toBuffer();
  const red = sharp({ create: { width, height, channels: 3, background: '#ff0000' } });
  return red
    .composite([{ input: blue, left: width / 2, top: 0 }])
    .png()
    .toBuffer();
}

const WHOLE = [0, 0, 1000, 1000];
const CORNERS = [
  [0, 0],
  [1000, 0],
  [1000, 1000],
  [0, 1000],
];

// The images are 1200 × 800, so the numbers can be traced. A box of 300 × 300 covers 9 %, below
// the least share of 10 %. The corners outside their box have their center at y = 450, below its
// bottom at 400. The strip is 1200 × 160 pixels, a ratio of 7.5 where 4 is the most.
it.each<[string, object, object]>([
  [
    'a box is cut out',
    { box: [0, 0, 500, 1000] },
    { applied: true, reason: null, region: { outputWidth: 1200, outputHeight: 400 } },
  ],
  ['a box that is too small is ignored', { box: [0, 0, 300, 300] }, { applied: false, reason: 'region_box_too_small' }],
  [
    'a surface that fills the whole image',
    { box: WHOLE, quad: CORNERS },
    { applied: false, reason: 'region_covers_full_image' },
  ],
  [
    'corners outside their box',
    {
      box: [0, 0, 1000, 400],
      quad: [
        [500, 0],
        [1000, 0],
        [1000, 900],
        [500, 900],
      ],
    },
    { applied: true, reason: 'quad_outside_box' },
  ],
  [
    'a strip cannot be straightened',
    {
      box: [400, 0, 600, 1000],
      quad: [
        [0, 400],
        [1000, 400],
        [1000, 600],
        [0, 600],
      ],
    },
    { applied: true, reason: 'warp_output_ratio_invalid' },
  ],
  ['an unreadable box', { box: null }, { applied: false, reason: 'region_box_invalid', region: null }],
  ['no box under its other name', { box_2d: null }, { applied: false, reason: 'region_box_missing' }],
  ['corners without a shape', { box: WHOLE, quad: [[0, 0]] }, { applied: false, reason: 'region_quad_invalid' }],
  ['nothing was found', { ok: false, reason: 'dark' }, { applied: false, reason: 'dark', region: null }],
])('%s', async (_name, detection, expected) => {
  expect(await prepareSeamlessRegion(await twoColors(1200, 800), async () => ({ ...detection }))).toMatchObject(
    expected,
  );
});

it('straightens a tilted surface, whatever the order of its corners', async () => {
  // Its left edge lies in the red half, its right one in the blue.
  const quad = [
    [900, 900],
    [100, 100],
    [900, 300],
    [100, 900],
  ];
  const result = await prepareSeamlessRegion(await twoColors(1200, 800), async () => ({ box: WHOLE, quad }));
  // Width and height are the means of opposite edges in pixels: 973 and 960 give 967, 640 and 480
  // give 560.
  expect(result).toMatchObject({ applied: true, region: { warped: true, outputWidth: 967, outputHeight: 560 } });
  if (!result.applied) return;
  const colorAt = async (left: number) => [
    ...(await sharp(result.picture.data).extract({ left, top: 200, width: 1, height: 1 }).raw().toBuffer()),
  ];
  // Samples a column near each side: red is the first channel, blue the third. A mirrored result
  // would swap them. The threshold stays below 255 because the JPEG is lossy.
  const [[red = 0], [, , blue = 0]] = [await colorAt(20), await colorAt(940)];
  expect(Math.min(red, blue)).toBeGreaterThan(240);
});

it('does not call the server for data that is not an image', async () => {
  // If this were called, its error would be caught and turned into a different reason, so the
  // expectation would fail.
  const never = () => Promise.reject(new Error('asked'));
  expect(await prepareSeamlessRegion(Buffer.from('nothing'), never)).toMatchObject({ reason: 'decode_failed' });
});
