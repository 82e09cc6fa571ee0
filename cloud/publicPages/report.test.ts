import { expect, it } from 'vitest';
import { reportPage } from './report.ts';

it.each([
  ['the date alone if the form asks for no time', 'Asia/Seoul', false, 'Jan 5, 2030'],
  ['the time that the visitor entered', 'Asia/Seoul', true, 'Jan 5, 2030, 12:00 AM GMT+9'],
  ['UTC for requests without a time zone', null, true, 'Jan 4, 2030, 3:00 PM UTC'],
])('shows reservations with %s', async (_, reservation_time_zone, reservation_has_time, shown) => {
  const reservation = { reservation_at: new Date('2030-01-04T15:00Z'), reservation_time_zone, reservation_has_time };
  const lead = { fields: {}, created_at: new Date('2029-12-01'), total: 1, ...reservation };
  const report = await reportPage({ database: { sql: async () => [lead] } } as never, { visits: {} } as never, 'en');
  expect(report.replaceAll('\u202f', ' ')).toContain(`<dd>${shown}</dd>`);
});
