/*
 * Shows a warning toast whose translated text includes the largest allowed number of mockups,
 * `MOST_MOCKUPS`.
 */
import { textOf } from '../../../locales/index.ts';
import { addToast } from '../../../ui/index.ts';
import { MOST_MOCKUPS } from './mockups.ts';

export function warnOfFullRoom(): void {
  const message = textOf('common:conceptToImage.furniture.full', { count: MOST_MOCKUPS });
  addToast({ type: 'warning', message });
}
