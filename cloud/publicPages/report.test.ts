import { expect, it } from 'vitest';
import { reportPage } from './report.ts';

it.each([
  ['the date alone if the form asks for no time', 'Asia/Seoul', false, 'Jan 5, 2030'],
  ['the time that the visitor entered', 'Asia/Seoul', true, 'Jan 5, 2030, 12:00 AM GMT+9'],
  ['UTC for requests without a time zone', null, true, 'Jan 4, 2030, 3:00 PM UTC'],
])('shows reservations with %s', async (_, reservation_time_zone, reservation_has_time, shown) => {
  const reservation = { reservation_at: new Date('2030-01-04T15:00Z'), reservation_time_zone, reservation_has_time };
  const lead = { fields: {}, created_at: new Date('2029-12-01'), total: 1, ...reservation };
  const cloud = { database: { sql: async () => [lead] }, now: Date.now } as never;
  const report = await reportPage(cloud, { visits: {} } as never, 'en');
  expect(report.replaceAll('\u202f', ' ')).toContain(`<dd>${shown}</dd>`);
});

it('lists the visits of the last 30 days in Korea, and counts all', async () => {
  const cloud = { database: { sql: async () => [] }, now: () => Date.parse('2030-01-30T15:00Z') } as never;
  const visits = { '2030-01-01': 4, '2030-01-02': 2, '2030-01-31': 1 };
  const report = await reportPage(cloud, { visits } as never, 'en');
  expect(report.match(/(?<=<th scope="row">)[\d-]+/g)).toEqual(['2030-01-31', '2030-01-02']);
  expect(report).toContain('<dd>7</dd>');
});
