/** The table of pages. Whoever builds a page adds its line here and needs no other list. */
import { House } from 'lucide-react';
import type { PageEntry } from './pageRegistry.ts';

export const PAGES = {
  home: { title: 'common:pages.home', icon: House, load: () => import('./EmptyHome.tsx') },
} as const satisfies Record<string, PageEntry>;

export type PageRoute = keyof typeof PAGES;
