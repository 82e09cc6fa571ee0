import type { VrProjectFormConfig } from '../../../shared/vr/model.ts';

export interface ReservationEntry {
  reservationDate?: string;
  reservationTime?: string;
}

/**
 * Returns the time of the reservation in UTC, an empty string if there is none, or null if it is invalid or in the
 * past.
 */
export function resolveVrReservationAt(
  { reservationDate, reservationTime }: ReservationEntry,
  { enabled, dateEnabled, timeEnabled }: Partial<VrProjectFormConfig['reservation']>,
  now = new Date(),
): string | null {
  if (enabled !== true) return '';
  const asksDate = dateEnabled !== false;
  const asksTime = timeEnabled !== false;
  if (!asksDate && !asksTime) return '';
  const today = localDateOf(now);
  const date = asksDate ? (reservationDate ?? '').trim() : today;
  const time = asksTime ? (reservationTime ?? '').trim() : '';
  if ((asksDate && !date) || (asksTime && !time)) return '';
  const instant = new Date(`${date}T${time || '00:00'}`);
  if (Number.isNaN(instant.getTime())) return null;
  // Without a time, the visitor means the whole day, so today is not over yet.
  return (time ? instant > now : date >= today) ? instant.toISOString() : null;
}

function localDateOf(date: Date): string {
  const twoDigits = (value: number) => String(value).padStart(2, '0');
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
}
