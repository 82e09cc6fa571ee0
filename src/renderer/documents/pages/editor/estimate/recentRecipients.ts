/** The recipients of the account's latest estimates on this computer, newest first. */
import {
  type EstimateRecipient,
  normalizeEstimateRecipient,
} from '../../../../../shared/pages/pageEstimateContract.ts';
import { currentExpectedUserId } from '../../../../bridge/index.ts';

const MOST = 8;

const keyOf = () => `tarvexbrd-estimate-recipients:${currentExpectedUserId()}`;

export function recentRecipients(): EstimateRecipient[] {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(keyOf()) ?? '[]');
    return Array.isArray(kept) ? kept.map(normalizeEstimateRecipient).filter(({ name }) => name.trim()) : [];
  } catch {
    return []; // The suggestions are optional.
  }
}

/**
 * Call it when the user leaves a field of the recipient. `typed` is the field if the user has changed it. The others can be
 * outdated, and if the name was `previous` before, they still belong to that client.
 */
export function rememberRecipient(
  recipient: EstimateRecipient,
  { previous, typed }: { previous: string; typed: string | null },
): void {
  const name = recipient.name.trim();
  if (!name) return;
  const isOther = previous.trim() !== '' && previous.trim() !== name;
  const known = recentRecipients().find((kept) => kept.name.trim() === name);
  const rest = known ?? normalizeEstimateRecipient(isOther ? {} : recipient);
  const changed = Object.entries(recipient).filter(([field]) => field === typed || field === 'name');
  keep([{ ...rest, ...Object.fromEntries(changed) }, ...without(name)].slice(0, MOST));
}

export function forgetRecipient(name: string): void {
  keep(without(name));
}

function without(name: string): EstimateRecipient[] {
  return recentRecipients().filter((kept) => kept.name.trim() !== name.trim());
}

function keep(recipients: readonly EstimateRecipient[]): void {
  try {
    localStorage.setItem(keyOf(), JSON.stringify(recipients));
  } catch {
    // The storage is full. The suggestions are optional.
  }
}
