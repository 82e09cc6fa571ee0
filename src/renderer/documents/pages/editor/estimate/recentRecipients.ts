/** Whom this account has written estimates for, on this computer: the latest first. */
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
    return []; // Only a help.
  }
}

export function rememberRecipient(recipient: EstimateRecipient): void {
  if (recipient.name.trim()) keep([recipient, ...without(recipient.name)].slice(0, MOST));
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
    // No room for a help.
  }
}
