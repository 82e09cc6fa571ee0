/** The table of pages. Whoever builds a page adds its line here and needs no other list. */
import { CircleUserRound, FileText, FolderOpen, Frame, House, Sparkles } from 'lucide-react';
import type { PageEntry } from './pageRegistry.ts';

export const PAGES = {
  home: { title: 'common:pages.home', icon: House, load: () => import('../../home/HomePage.tsx') },
  project: {
    title: 'common:pages.project',
    icon: FolderOpen,
    ofOne: true,
    load: () => import('../../home/project/ProjectScreen.tsx'),
  },
  board: {
    title: 'common:pages.board',
    icon: Frame,
    ofOne: true,
    load: () => import('../../home/board/BoardPage.tsx'),
  },
  pages: {
    title: 'common:pages.pages',
    icon: FileText,
    ofOne: true,
    load: () => import('../../documents/pages/PagesPage.tsx'),
  },
  textToImage: {
    title: 'common:pages.textToImage',
    icon: Sparkles,
    load: () => import('../../ai/page/TextToImagePage.tsx'),
  },
  account: {
    title: 'common:pages.account',
    icon: CircleUserRound,
    load: () => import('../account/AccountPage.tsx'),
  },
} as const satisfies Record<string, PageEntry>;

export type PageRoute = keyof typeof PAGES;
