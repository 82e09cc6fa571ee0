/*
 * Checks the geometry of a page size change with numbers that can be followed by hand. Most cases
 * go from the widescreen page to the square one, where the old page shrinks to 1600 by 900 and
 * gets a margin of 350 above and below. The same scale and margin then have to show up in objects,
 * stamps, the drawing scale, and the title and page number. The paper test instead chains two
 * changes, where the size remembered by the first decides the result of the second.
 */
import { expect, test } from 'vitest';
import type { Size } from '../board/model.ts';
import { recordOf } from '../records/looseValues.ts';
import { normalizePageChrome } from './pageChrome.ts';
import { PAGE_PRESETS } from './pageSetup.ts';
import {
  transformDrawingOverlayForPageSetup,
  transformDrawingPageChromeForPageSetup,
  transformDrawingPageMeasureForPageSetup,
  withContentSize,
} from './pageSetupTransform.ts';

const { widescreen, square } = PAGE_PRESETS;
/**
 * Covers the widescreen page exactly, so both ratios equal the scale of the page.
 */
const ON_PAGE = { left: 0, top: 0, width: 1920, height: 1080, scaleX: 1, scaleY: 1 };
/**
 * The smaller of 1600 / 1920 and 1600 / 1080, so the width decides.
 */
const scale = 5 / 6;

/**
 * Sends a single object through the overlay transformation. With a background of null, the whole
 * old page serves as the frame.
 */
function transformed(object: object, background: object | null = ON_PAGE) {
  const overlay = transformDrawingOverlayForPageSetup({ objects: [object], background }, widescreen, square);
  return recordOf((overlay.objects as unknown[])[0]);
}

test('objects keep their arrangement on the new page size', () => {
  // 960 * 5/6 is 800 without a side margin, and 540 * 5/6 is 450 plus the margin of 350.
  expect(transformed({ left: 960, top: 540 })).toEqual({ left: 800, top: 800, scaleX: scale, scaleY: scale });
  // A missing `top` isn't added, a missing scale counts as 1, and a mirrored object keeps its
  // negative sign.
  expect(transformed({ left: 960, scaleX: -2 }, null)).toEqual({ left: 800, scaleX: -2 * scale, scaleY: scale });
  const stroke = { strokeUniform: true, strokeWidth: 6 };
  const group = transformed({ ...stroke, objects: [{ ...stroke, left: 3 }, { strokeWidth: 6 }] });
  // Uniform strokes are scaled at every depth, from 6 to 5. The member's position and the ordinary
  // stroke stay as they are, because the scale of the group already applies to them.
  expect(group).toMatchObject({ strokeWidth: 5, objects: [{ strokeWidth: 5, left: 3 }, { strokeWidth: 6 }] });
  // Zero means no border and has to be let through, since other strokes of this kind must be
  // positive.
  expect(transformed({ ...stroke, strokeWidth: 0 })).toMatchObject({ strokeWidth: 0 });
  expect(
    transformDrawingOverlayForPageSetup({ more: 1, background: ON_PAGE }, widescreen, square).background,
  ).toMatchObject({ width: 1600, height: 1600, scaleX: 1 });
});

test('stamps keep their place on the page, and unknown values stay unknown', () => {
  const stamp = {
    stampType: 'tree',
    sornNormalizedX: 0,
    sornNormalizedY: 1000,
    sornStampWidthNorm: 250,
    sornStampHeightNorm: 250,
    sornStampTargetWidth: null,
    sornStampBox2d: [100, 200, 300, 400],
    sornStampFootAnchor: { x: 1200, y: 0, more: 1 },
  };
  // A Y of 1000 is the lower edge: 1080 * 5/6 + 350 is 1250, and 1250 of 1600 gives 781. Heights
  // have no margin added, so 250 becomes 141. The box lists top, left, bottom and right, and only
  // its vertical values move. The foot's x of 1200 is limited to 1000.
  expect(transformed(stamp)).toMatchObject({
    sornNormalizedX: 0,
    sornNormalizedY: 781,
    sornStampWidthNorm: 250,
    sornStampHeightNorm: 141,
    sornStampTargetWidth: null,
    sornStampBox2d: [275, 200, 388, 400],
    sornStampFootAnchor: { x: 1000, y: 219 },
  });
  expect(transformed({ ...stamp, stampType: '' })).toMatchObject({ sornNormalizedY: 1000 });
});

test('the drawing scale is adjusted after a uniform change and has to be calibrated again otherwise', () => {
  const measure = { mmPerPx: 2, unit: 'm', calibratedAt: '2026-01-01T00:00:00.000Z' } as const;
  const after = (background: object) =>
    transformDrawingPageMeasureForPageSetup(measure, { background }, widescreen, square);
  // The content shrinks to 5/6, so each pixel stands for more of the plan: 2 / (5/6) is 2.4.
  expect(after(ON_PAGE)).toEqual({ ...measure, mmPerPx: 2.4 });
  // Covers 1600 by 1200 after its own scale. The ratios are 1920 / 1600 * 5/6 = 1 and 1080 / 1200
  // * 5/6 = 0.75, so no single value of mmPerPx fits both directions.
  const frame = { left: 100, top: 50, width: 800, height: 600, scaleX: 2, scaleY: 2 };
  expect(after(frame)).toEqual({ mmPerPx: null, unit: 'm', calibratedAt: null });
  expect(transformed({ left: 100, top: 50 }, frame)).toEqual({ left: 0, top: 350, scaleX: 1, scaleY: 0.75 });
});

test('returns to the original size after another paper was tried', () => {
  const { 'a4-landscape': landscape, 'a4-portrait': portrait } = PAGE_PRESETS;
  const change = (overlay: object, from: Size, to: Size) =>
    withContentSize(transformDrawingOverlayForPageSetup(overlay, from, to), overlay, from, to);
  const tried = change({ objects: [{ left: 842, top: 595, scaleX: 1, scaleY: 1 }] }, landscape, portrait);
  const [moved] = change(tried, portrait, landscape).objects as object[];
  // The first change scales by about 0.707. Without the remembered size, the way back would shrink
  // the object again to about 0.5.
  expect(recordOf(moved).scaleX).toBeCloseTo(1);
  // The user has written a note in the new margin below the plan.
  const withNote = { ...tried, objects: [...(tried.objects as object[]), { left: 100, top: 1500 }] };
  const [, note] = change(withNote, portrait, landscape).objects as object[];
  // The note lies outside the area of the old content, so the portrait page now counts as the
  // content size. Its top moves to about 1060. Enlarging from the remembered size would put it
  // near 1526, below the page.
  expect(recordOf(note).top).toBeLessThan(landscape.height);
});

test('title and page number move with the content', () => {
  const { title, pageNumber } = transformDrawingPageChromeForPageSetup(normalizePageChrome(), widescreen, square);
  // The margins include the space around the content: 42 * 5/6 is 35, plus 350 gives 385.
  expect(title).toMatchObject({ marginX: 40, marginY: 385, source: 'document' });
  expect(title.fontSize).toBeCloseTo(23.333, 3);
  expect(pageNumber.marginY).toBeCloseTo(381.667, 3);
});

// Covers a position that isn't a number, a negative stroke, a frame without a width, and a frame
// scale of 0, which would lead to a division by zero.
test.each([
  [{ left: 'wide' }, ON_PAGE],
  [{ strokeUniform: true, strokeWidth: -1 }, ON_PAGE],
  [{}, { ...ON_PAGE, width: undefined }],
  [{}, { ...ON_PAGE, scaleX: 0 }],
])('rejects the invalid geometry of %j on %j', (object, background) => {
  expect(() => transformed(object, background)).toThrow('drawing_document_page_setup_geometry_invalid');
});
