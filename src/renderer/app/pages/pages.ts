/**
 * The screens of all routes in the main window. A new page needs a name in `PageRoute` and an entry here. The pages of
 * AI tools have their own list.
 */
import {
  ChartGantt,
  CircleUserRound,
  FileText,
  FolderArchive,
  FolderOpen,
  Frame,
  History,
  House,
  ImagePlus,
  Images,
  Presentation,
  Table2,
} from 'lucide-react';
import type { PageEntry, PageRoute } from '../../platform/pages/pageRegistry.ts';
import { markStartup } from '../../platform/session/startupReport.ts';
import { loadWholeTypeface } from '../../ui/typeface.ts';

/** The largest parts of the program. The window loads them before they are opened. */
export const EDITORS = [
  () => import('../board/BoardPage.tsx'),
  () => import('../../documents/pages/editor/PageEditor.tsx'),
  () => import('../../documents/slides/SlidesPage.tsx'),
  () => import('../../documents/sheets/editor/SheetEditor.tsx'),
];

export const PAGES: Readonly<Record<PageRoute, PageEntry>> = {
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
    load: loadBoardPage,
  },
  pages: {
    title: 'common:pages.pages',
    icon: FileText,
    ofOne: true,
    load: () => import('../../documents/pages/PagesPage.tsx'),
  },
  sheets: {
    title: 'common:pages.sheets',
    icon: Table2,
    ofOne: true,
    load: () => import('../../documents/sheets/SheetPage.tsx'),
  },
  slides: {
    title: 'common:pages.slides',
    icon: Presentation,
    ofOne: true,
    load: () => import('../../documents/slides/SlidesPage.tsx'),
  },
  planning: {
    title: 'common:pages.planning',
    icon: ChartGantt,
    ofOne: true,
    load: () => import('../planning/PlanningPage.tsx'),
  },
  imageEditor: {
    title: 'common:pages.imageEditor',
    icon: ImagePlus,
    load: () => import('../../imageEditor/page/ImageEditorPage.tsx'),
  },
  history: {
    title: 'common:pages.history',
    icon: History,
    within: 'home',
    load: () => import('../../ai/history/HistoryPage.tsx'),
  },
  gallery: {
    title: 'common:pages.gallery',
    icon: Images,
    within: 'home',
    load: () => import('../../ai/gallery/GalleryPage.tsx'),
  },
  files: {
    title: 'common:pages.files',
    icon: FolderArchive,
    within: 'home',
    load: () => import('../../library/files/FilesPage.tsx'),
  },
  account: {
    title: 'common:pages.account',
    icon: CircleUserRound,
    load: () => import('../account/AccountPage.tsx'),
  },
};

/** Delays pages until the fonts are loaded, because they measure text or draw it on a canvas. The home page doesn't. */
export function afterTypeface<Pages extends Readonly<Record<string, PageEntry>>>(pages: Pages): Pages {
  const waiting = Object.entries(pages).map(([route, page]) => [route, { ...page, load: waitForTypeface(page.load) }]);
  return { ...Object.fromEntries(waiting), home: pages.home };
}

function waitForTypeface(load: PageEntry['load']): PageEntry['load'] {
  return async () => {
    const [page] = await Promise.all([load(), loadWholeTypeface()]);
    return page;
  };
}

async function loadBoardPage() {
  markStartup('boardAppLoadStart');
  const page = await import('../board/BoardPage.tsx');
  markStartup('boardAppLoaded');
  return page;
}
