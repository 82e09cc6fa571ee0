/*
 * Checks what is read from the review marks and the text runs of a page, and where the limits cut.
 * Marks pass from a raw overlay to a page summary, and the summaries then share one budget for the
 * document. Text runs are filtered one by one, and a layer without usable runs becomes null. The
 * small builders create raw input, so that each case shows only what differs.
 */
import { expect, test } from 'vitest';
import {
  applyDrawingDocumentReviewBudget,
  isReviewComment,
  normalizeDrawingPageReviewFields,
  reviewMarksOfPage,
  summarizeDrawingPageReviews,
} from './reviewSummary.ts';
import { normalizeDrawingTextLayer } from './textLayer.ts';

const mark = (id: string, number: unknown, more: object = {}, tool = 'review-pin') => ({
  sornTool: tool,
  sornReview: { id, number, ...more },
});
/**
 * Numbers descend from count to 1, so the expected order can only come from sorting.
 */
const marks = (count: number) => Array.from({ length: count }, (_, index) => mark(`r${index}`, count - index));

test('lists valid marks of the page itself, sorted by number', () => {
  // The first mark with an id wins, so "a" keeps 2 and not 3, but "A" is another id. The tool
  // comes from sornTool, which is why "b" is a callout despite its own "pin".
  const objects = [
    mark('b', '7', { tool: 'pin', status: 'later', memo: ' two\n words ' }, 'review-callout'),
    mark('a', 2),
    mark('a', 3),
    mark('A', 1),
    { ...mark('master', 4), sornMasterObject: true },
    ...['', 'x y', 'x'.repeat(81)].map((id) => mark(id, 5)),
    ...[0, 100_001, 2.5, null].map((number, index) => mark(`n${index}`, number)),
    mark('tool', 6, {}, 'constructor'),
    null,
  ];
  const summary = summarizeDrawingPageReviews(JSON.stringify({ objects }));
  expect(summary.reviews.map(({ id, number }) => `${id}${number}`)).toEqual(['A1', 'a2', 'b7']);
  expect(summary.reviews[2]).toMatchObject({ tool: 'callout', status: 'open', memo: 'two words', createdAt: null });
  expect(summary).toMatchObject({ reviewCount: 3, reviewMaxNumber: 7 });
  // These 149 characters exceed the 80 of a summary, but the direct list has no limit by default.
  const memo = '방수 '.repeat(50).trim();
  expect(reviewMarksOfPage({ objects: [mark('long', 1, { memo })] })).toMatchObject([{ memo }]);
  // Unreadable JSON counts as a page without marks.
  expect(summarizeDrawingPageReviews('{')).toEqual({ reviews: [], reviewCount: 0, reviewMaxNumber: 0 });
});

test('clean exports leave out pins and callouts, but keep stamps and revision clouds', () => {
  const tools = ['review-pin', 'review-callout', 'review-stamp', 'review-cloud', 'speech-bubble', undefined];
  const kept = tools.filter((sornTool) => !isReviewComment({ sornTool }));
  expect(kept).toEqual(['review-stamp', 'review-cloud', 'speech-bubble', undefined]);
});

test('keeps the 200 lowest numbers of a page and 2000 items of a document', () => {
  const page = summarizeDrawingPageReviews({ objects: marks(250) });
  expect(page).toMatchObject({ reviewCount: 250, reviewMaxNumber: 250 });
  expect(page.reviews.map(({ number }) => number)).toEqual(Array.from({ length: 200 }, (_, index) => index + 1));
  // All entries are the same object, so the budget must copy a summary instead of changing it. Ten
  // pages of 200 use up the 2000.
  const document = applyDrawingDocumentReviewBudget(Array(12).fill(page));
  expect(document.map(({ reviews }) => reviews.length)).toEqual([...Array(10).fill(200), 0, 0]);
  expect(document[11]?.reviewCount).toBe(250);
});

test('stored counters are at least as high as the items and within their limits', () => {
  const reviews = [
    { id: 'a', number: 9 },
    { id: 'b', number: 3 },
  ];
  // Two items outweigh the stored count of 1. The highest number is 9 although that item comes
  // first, because items are sorted before the last is read.
  expect(normalizeDrawingPageReviewFields({ reviews, reviewCount: 1, reviewMaxNumber: 'many' })).toMatchObject({
    reviewCount: 2,
    reviewMaxNumber: 9,
  });
  expect(normalizeDrawingPageReviewFields({ reviewCount: 2e6, reviewMaxNumber: 1e9 })).toEqual({
    reviews: [],
    reviewCount: 1_000_000,
    reviewMaxNumber: 100_000,
  });
});

const layerOf = (...runs: unknown[]) => normalizeDrawingTextLayer({ version: 1, runs });

// A run holds left, top, width, height and text, measured in fractions of the page. A right edge
// of 0.5 + 0.51 = 1.01 is still accepted, but 1.02 isn't.
test.each([
  ['a word', [0.1, 0.2, 0.3, 0.05, 'word'], 'word'],
  ['up to the overhang', [0.5, 0, 0.51, 0.1, 'word'], 'word'],
  ['past the overhang', [0.5, 0, 0.52, 0.1, 'word'], null],
  ['too far left', [-0.02, 0, 0.1, 0.1, 'word'], null],
  ['without width', [0, 0, 0, 0.1, 'word'], null],
  ['a width that is stored as 0', [0, 0, 0.000001, 0.1, 'word'], null],
  ['blanks', [0, 0, 1, 1, ' \t'], null],
  ['control characters', [0, 0, 1, 1, 'a\0\tb'], 'a\tb'],
  ['a sentence about data: and more', [0, 0, 1, 1, 'about data: here'], 'about data: here'],
  ['an embedded file', [0, 0, 1, 1, 'x data:image/png;base64'], null],
  ['a blob URL', [0, 0, 1, 1, 'x BLOB:y'], null],
])('text run: %s', (_case, run, text) => {
  expect(layerOf(run)?.runs[0]?.[4] ?? null).toBe(text);
});

test('limits the runs and bytes of a text layer', () => {
  const run = [0.1234567, 0, 0.5, 1, 'x'];
  expect(layerOf(run)?.runs[0]?.[0]).toBe(0.12346);
  // Invalid runs use up the limit as well, so the valid run in position 5001 is not reached.
  expect(layerOf(...Array(5000).fill(null), run)).toBeNull();
  // The limit counts bytes: each of these million characters takes three in UTF-8.
  expect(layerOf(...Array(1000).fill([0, 0, 1, 1, '가'.repeat(1000)]))).toBeNull();
  expect(normalizeDrawingTextLayer({ version: '1', runs: [run] })).toBeNull();
});
