/*
 * Stores error telemetry through a single route, with one row per account and report id. A body
 * carries either a whole report or only the id of one that occurred again, and one upsert per
 * request handles both, so no row has to be read first.
 */
import { z } from 'zod';
import type { RouteFamily } from '../../contract.ts';
import { requireBody } from '../refusal.ts';

const shape = z.discriminatedUnion('operation', [
  z.strictObject({ operation: z.literal('increment'), id: z.uuid() }),
  z.strictObject({
    operation: z.literal('insert'),
    id: z.uuid(),
    occurredAt: z.iso.datetime(),
    source: z.string().max(200),
    level: z.string().max(20),
    message: z.string().min(1).max(4_000),
    stack: z.string().max(10_000).nullable(),
    context: z.json(),
    appVersion: z.string().max(100).nullable(),
  }),
]);

export const family: RouteFamily = {
  name: 'error logs',
  routes: {
    /** A report and its repeats can arrive in any order. A report that arrives twice is counted once. */
    async 'POST /api/telemetry/error-logs'({ user, body }, cloud) {
      // For an increment `report` is an empty object, so it must not reach the database, where it
      // would count as a report.
      const { operation, id, ...report } = requireBody(shape, body, 'error_log_invalid');
      // A row at count 3 without a report goes to 4 when the report arrives. Sent again, the
      // report replaces the stored one and the count stays at 4.
      const [row] = await cloud.database.sql<{ count: number }>(
        operation === 'insert'
          ? `insert into api.error_logs as log (user_id, id, report) values ($1, $2, $3)
               on conflict (user_id, id) do update set report = excluded.report,
                 count = log.count + case when log.report is null then 1 else 0 end
               returning count`
          : `insert into api.error_logs as log (user_id, id) values ($1, $2)
               on conflict (user_id, id) do update set count = log.count + 1 returning count`,
        operation === 'insert' ? [user.id, id, report] : [user.id, id],
      );
      return { body: { success: true, operation, id, count: row?.count } };
    },
  },
};
