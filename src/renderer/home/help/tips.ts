/** The tour for new accounts and the tips of each screen. Their texts have the same ids in the "help" namespace. */
import type { TipBundle } from './helpRules.ts';

export const FIRST_TOUR = {
  tour: true,
  tips: [
    { id: 'first-project', surface: 'home', target: 'new-project' },
    { id: 'board-tools', surface: 'board' },
    { id: 'board-saving', surface: 'board', target: 'board-saving' },
  ],
} as const satisfies TipBundle;

export const TIPS = {
  tips: [
    { id: 'folders', surface: 'home', target: 'folders' },
    { id: 'more-boards', surface: 'project', target: 'new-board' },
  ],
} as const satisfies TipBundle;

export const BUNDLES: readonly TipBundle[] = [FIRST_TOUR, TIPS];

export type TipId = (typeof FIRST_TOUR | typeof TIPS)['tips'][number]['id'];
