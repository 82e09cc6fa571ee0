/**
 * A summary of the review marks on a page, which is stored in the document's manifest. The list of marks can therefore
 * be shown without loading the pages. It is always calculated from the stored page, and limited so that the manifest
 * stays small.
 */
import { finiteNumberOf, isRecord, type LooseRecord, parsedJson, recordOf } from '../records/looseValues.ts';
import { cutText, toSingleLine } from '../records/texts.ts';
import { normalizeIso } from './drawingValues.ts';

export interface DrawingReviewItem {
  id: string;
  number: number;
  tool: 'pin' | 'callout';
  status: 'open' | 'in-progress' | 'done';
  memo: string;
  author: string;
  createdAt: string | null;
}

export interface DrawingPageReviews {
  /** Sorted by number. May not contain all reviews. */
  reviews: DrawingReviewItem[];
  reviewCount: number;
  /** The highest number that the page has ever had. New marks get a higher one. */
  reviewMaxNumber: number;
}

export const MAX_REVIEWS_PER_PAGE = 200;
export const MAX_DOCUMENT_REVIEW_SUMMARIES = 2000;
export const MAX_SUMMARY_MEMO_LENGTH = 80;

const MAX_AUTHOR_LENGTH = 80;
const MAX_REVIEW_NUMBER = 100_000;
const MAX_REVIEW_COUNT = 1_000_000;
const REVIEW_ID = /^[A-Za-z0-9_-]{1,80}$/;
const TOOLS: Readonly<Record<string, DrawingReviewItem['tool']>> = { 'review-pin': 'pin', 'review-callout': 'callout' };
const STATUSES = ['open', 'in-progress', 'done'] as const;

/** The font size of the number on a mark, at a mark scale of 1. Three digits need smaller ones. */
export const numberSizeOf = (number: number): number => (number > 99 ? 16 : 21);

/** Lists all review marks of a page with their complete comments, sorted by number. */
export function reviewMarksOfPage(overlay: unknown, maxMemoLength = Number.POSITIVE_INFINITY): DrawingReviewItem[] {
  const { objects } = recordOf(typeof overlay === 'string' ? parsedJson(overlay) : overlay);
  return itemsOf(Array.isArray(objects) ? objects.flatMap(reviewOfMark) : [], maxMemoLength);
}

/** Returns whether an object of a page is a review mark, a stamp or a revision cloud. Previews for guests lack them. */
export function isReviewObject({ sornTool }: LooseRecord): boolean {
  return typeof sornTool === 'string' && sornTool.startsWith('review-');
}

/** Returns whether an object is a pin or callout. Clean exports leave them out, but keep stamps and revision clouds. */
export function isReviewComment({ sornTool }: LooseRecord): boolean {
  return typeof sornTool === 'string' && Object.hasOwn(TOOLS, sornTool);
}

export function summarizeDrawingPageReviews(overlay: unknown): DrawingPageReviews {
  const items = reviewMarksOfPage(overlay, MAX_SUMMARY_MEMO_LENGTH);
  return {
    reviews: items.slice(0, MAX_REVIEWS_PER_PAGE),
    reviewCount: items.length,
    reviewMaxNumber: items.at(-1)?.number ?? 0,
  };
}

/** Older entries without reviews are read as empty until the page is saved again. */
export function normalizeDrawingPageReviewFields(summary: unknown): DrawingPageReviews {
  const { reviews, reviewCount, reviewMaxNumber } = recordOf(summary);
  const items = normalizeDrawingReviewSummary(reviews);
  return {
    reviews: items,
    reviewCount: Math.max(items.length, counterOf(reviewCount, MAX_REVIEW_COUNT)),
    reviewMaxNumber: Math.max(items.at(-1)?.number ?? 0, counterOf(reviewMaxNumber, MAX_REVIEW_NUMBER)),
  };
}

export function normalizeDrawingReviewSummary(reviews: unknown): DrawingReviewItem[] {
  return itemsOf(reviews).slice(0, MAX_REVIEWS_PER_PAGE);
}

/** Limits the number of reviews in the whole document. Later pages may lose their items but keep their counters. */
export function applyDrawingDocumentReviewBudget<Summary extends DrawingPageReviews>(
  summaries: readonly Summary[],
): Summary[] {
  let left = MAX_DOCUMENT_REVIEW_SUMMARIES;
  return summaries.map((summary) => {
    const reviews = summary.reviews.slice(0, left);
    left -= reviews.length;
    return reviews.length === summary.reviews.length ? summary : { ...summary, reviews };
  });
}

/** Ignores objects that were copied from the master page. */
function reviewOfMark(object: unknown): unknown[] {
  const { sornTool, sornReview, sornMasterObject } = recordOf(object);
  const isMark = typeof sornTool === 'string' && Object.hasOwn(TOOLS, sornTool) && sornMasterObject !== true;
  return isMark && isRecord(sornReview) ? [{ ...sornReview, tool: TOOLS[sornTool] }] : [];
}

function itemsOf(values: unknown, maxMemoLength = MAX_SUMMARY_MEMO_LENGTH): DrawingReviewItem[] {
  const items = new Map<string, DrawingReviewItem>();
  for (const value of Array.isArray(values) ? values : []) {
    const item = normalizeReviewItem(recordOf(value), maxMemoLength);
    if (item && !items.has(item.id)) items.set(item.id, item);
  }
  return [...items.values()].sort((first, second) => first.number - second.number);
}

function normalizeReviewItem(
  value: Readonly<Record<string, unknown>>,
  maxMemoLength: number,
): DrawingReviewItem | null {
  const { id } = value;
  const number = finiteNumberOf(value.number) ?? 0;
  if (typeof id !== 'string' || !REVIEW_ID.test(id)) return null;
  if (!Number.isInteger(number) || number < 1 || number > MAX_REVIEW_NUMBER) return null;
  return {
    id,
    number,
    tool: value.tool === 'callout' ? 'callout' : 'pin',
    status: STATUSES.find((known) => known === value.status) ?? 'open',
    memo: shortLine(value.memo, maxMemoLength),
    author: shortLine(value.author, MAX_AUTHOR_LENGTH),
    createdAt: normalizeIso(value.createdAt, null),
  };
}

function shortLine(value: unknown, maxLength: number): string {
  return typeof value === 'string' ? cutText(toSingleLine(value), maxLength).trimEnd() : '';
}

function counterOf(value: unknown, max: number): number {
  const count = finiteNumberOf(value) ?? 0;
  return Number.isInteger(count) && count > 0 ? Math.min(count, max) : 0;
}
