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
  const today = localDateOf(now);
  const date = asksDate ? (reservationDate ?? '').trim() : today;
  const time = asksTime ? (reservationTime ?? '').trim() : '';
  if ((asksDate && !date) || (asksTime && !time) || (!date && !time)) return '';
  const instant = new Date(`${date || today}T${time || '00:00'}`);
  return instant.getTime() > now.getTime() ? instant.toISOString() : null;
}

function localDateOf(date: Date): string {
  const twoDigits = (value: number) => String(value).padStart(2, '0');
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
}
