/** Stores contact requests of visitors, only for the promised time. */
import { z } from 'zod';
import { readableTime } from '../../src/shared/records/shapes.ts';
import { normalizeVrProjectFormConfig } from '../../src/shared/vr/leadForm.ts';
import { VR_PROJECT_FORM_FIELD_KEYS } from '../../src/shared/vr/vrProjectSchema.ts';
import { Refusal, requireBody } from '../api/refusal.ts';
import type { Cloud } from '../contract.ts';
import type { PublicPage } from './pageStore.ts';

const DAY_MS = 24 * 60 * 60 * 1000;
const MAX_TEXT = 2000;
const WINDOW_MS = 10 * 60 * 1000;
/** All visitors of a showroom share one IP address, and often one tablet. */
const MAX_PER_ADDRESS = 30;
const MAX_PER_PAGE_AND_DAY = 500;

const text = z.string().trim().max(MAX_TEXT);
const leadBody = z.strictObject({
  fields: z.strictObject(Object.fromEntries(VR_PROJECT_FORM_FIELD_KEYS.map((key) => [key, text.optional()]))),
  reservationAt: z.union([z.literal(''), readableTime]),
  /** Pages that were published earlier don't send it. */
  timeZone: z.string().max(100).refine(isTimeZone).optional().catch(undefined),
  consent: z.literal(true),
});

export function createLeadHandler({ database, now }: Cloud) {
  const recent = new Map<string, number[]>();

  function requireRateLimit(visitor: string): void {
    for (const [key, times] of recent) {
      if (times.every((time) => time <= now() - WINDOW_MS)) recent.delete(key);
    }
    const times = (recent.get(visitor) ?? []).filter((time) => time > now() - WINDOW_MS);
    if (times.length >= MAX_PER_ADDRESS) throw new Refusal(429, 'too_many_requests');
    recent.set(visitor, [...times, now()]);
  }

  return async (page: PublicPage, config: Record<string, unknown>, body: unknown, visitor: string): Promise<void> => {
    const form = normalizeVrProjectFormConfig(config.formConfig);
    if (!form.enabled) throw new Refusal(404, 'not_found');
    const { fields, reservationAt, timeZone } = requireBody(leadBody, body, 'lead_invalid');
    const isComplete = VR_PROJECT_FORM_FIELD_KEYS.every((key) => {
      const { enabled, required } = form.fields[key];
      return !enabled || !required || fields[key];
    });
    if (!isComplete) throw new Refusal(400, 'lead_incomplete');
    requireRateLimit(`${page.id} ${visitor}`);
    const [today] = await database.sql<{ count: string | number }>(
      'select count(*) from api.vr_page_leads where publication_id = $1 and created_at > $2',
      [page.id, new Date(now() - DAY_MS)],
    );
    if (Number(today?.count) >= MAX_PER_PAGE_AND_DAY) throw new Refusal(429, 'too_many_requests');
    // The form may have changed since the visitor opened it. What it asked for is stored, because the visitor is told that it
    // has arrived.
    const entered = Object.fromEntries(Object.entries(fields).filter(([, text]) => text));
    // A visitor whose connection was lost doesn't know that the request has arrived, and sends it again.
    await database.sql(
      `insert into api.vr_page_leads
         (publication_id, fields, reservation_at, reservation_time_zone, reservation_has_time, created_at, expires_at)
         select $1, $2, $3, $4, $5, $6, $7 where not exists (select from api.vr_page_leads
           where publication_id = $1 and fields = $2 and reservation_at is not distinct from $3 and created_at > $8)`,
      [
        page.id,
        JSON.stringify(entered),
        reservationAt || null,
        timeZone ?? null,
        form.reservation.timeEnabled,
        new Date(now()),
        new Date(now() + form.consent.retentionDays * DAY_MS),
        new Date(now() - WINDOW_MS),
      ],
    );
  };
}

function isTimeZone(name: string): boolean {
  try {
    return Boolean(new Intl.DateTimeFormat('en', { timeZone: name }));
  } catch {
    return false; // An unknown name throws.
  }
}
