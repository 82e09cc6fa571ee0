/** The review marks that a PDF lists, with their full comments. */
import type { DrawingReviewItem } from '../../../../shared/drawing/reviewSummary.ts';
import { isRecord, parsedJson, recordOf } from '../../../../shared/records/looseValues.ts';
import { toSingleLine } from '../../../../shared/records/texts.ts';

const REVIEW_ID = /^[A-Za-z0-9_-]{1,80}$/;
const TOOLS: Readonly<Record<string, DrawingReviewItem['tool']>> = { 'review-pin': 'pin', 'review-callout': 'callout' };
const STATUSES = ['open', 'in-progress', 'done'] as const;

/** Returns the marks sorted by number. If two of them have the same id, the first one is used. */
export function reviewPinsFromOverlay(overlay: unknown): DrawingReviewItem[] {
  const { objects } = recordOf(typeof overlay === 'string' ? parsedJson(overlay) : overlay);
  const pins = new Map<string, DrawingReviewItem>();
  for (const object of Array.isArray(objects) ? objects : []) {
    const { sornTool, sornReview, sornMasterObject } = recordOf(object);
    const tool = typeof sornTool === 'string' ? TOOLS[sornTool] : undefined;
    const pin = tool && sornMasterObject !== true && isRecord(sornReview) ? normalizeReviewPin(sornReview, tool) : null;
    if (pin && !pins.has(pin.id)) pins.set(pin.id, pin);
  }
  return [...pins.values()].sort((a, b) => a.number - b.number);
}

export function normalizeReviewPin(value: unknown, tool?: DrawingReviewItem['tool']): DrawingReviewItem | null {
  const { id, number, tool: ownTool, status, memo, author, createdAt } = recordOf(value);
  if (typeof id !== 'string' || !REVIEW_ID.test(id) || !Number.isInteger(number) || Number(number) < 1) return null;
  return {
    id,
    number: Number(number),
    tool: tool ?? (ownTool === 'callout' ? 'callout' : 'pin'),
    status: STATUSES.find((known) => known === status) ?? 'open',
    memo: typeof memo === 'string' ? toSingleLine(memo) : '',
    author: typeof author === 'string' ? author.trim() : '',
    createdAt: typeof createdAt === 'string' ? createdAt : null,
  };
}
