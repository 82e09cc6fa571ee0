/*
 * Runs resolveVrReservationAt over a table of form entries and settings against one fixed clock.
 * The rows cover its three results: a UTC instant, null for an invalid or past moment, and an
 * empty string where there is no reservation.
 */
import { expect, test } from 'vitest';
import { resolveVrReservationAt } from './reservation.ts';

/**
 * Months count from zero, so 4 is May and matches the 05 in the entries.
 */
const now = new Date(2030, 4, 10, 12, 0);
/**
 * Built from local parts, as the resolver reads its dates, so the expected instants hold in any
 * time zone.
 */
const at = (day: number, hour: number) => new Date(2030, 4, day, hour).toISOString();
const asks = { enabled: true, dateEnabled: true, timeEnabled: true };

test.each([
  ['a date and a time', { reservationDate: '2030-05-11', reservationTime: '15:00' }, asks, at(11, 15)],
  ['a date alone', { reservationDate: '2030-05-11' }, { ...asks, timeEnabled: false }, at(11, 0)],
  ['today alone', { reservationDate: '2030-05-10' }, { ...asks, timeEnabled: false }, at(10, 0)],
  ['yesterday alone', { reservationDate: '2030-05-09' }, { ...asks, timeEnabled: false }, null],
  ['a time of today', { reservationTime: '15:00' }, { ...asks, dateEnabled: false }, at(10, 15)],
  ['a moment that is over', { reservationDate: '2030-05-10', reservationTime: '11:00' }, asks, null],
  ['no date', { reservationDate: '2030-99-11', reservationTime: '15:00' }, asks, null],
  ['a missing time', { reservationDate: '2030-05-11' }, asks, ''],
  ['a form without both fields', {}, { ...asks, dateEnabled: false, timeEnabled: false }, ''],
  ['reservations that are off', { reservationDate: '2030-05-11', reservationTime: '15:00' }, {}, ''],
])('%s', (_, entry, settings, instant) => {
  expect(resolveVrReservationAt(entry, settings, now)).toBe(instant);
});
