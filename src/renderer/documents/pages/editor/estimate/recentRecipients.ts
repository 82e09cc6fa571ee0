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

export function rememberRecipient(recipient: EstimateRecipient): void {
  const name = recipient.name.trim();
  if (!name) return;
  const known = recentRecipients().find((kept) => kept.name.trim() === name);
  // Otherwise, typing only the name into a new estimate would remove the address.
  const filled = Object.fromEntries(Object.entries(recipient).filter(([, value]) => value.trim()));
  keep([{ ...recipient, ...known, ...filled }, ...without(name)].slice(0, MOST));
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
