/**
 * All pages of the main window by route. `app` fills the table. This module imports no page, so that every screen can
 * use it to link to the others.
 */
import type { LucideIcon } from 'lucide-react';
import type { ComponentType } from 'react';
import type { TextKey } from '../../locales/index.ts';

export type PageRoute =
  | 'home'
  | 'project'
  | 'board'
  | 'pages'
  | 'sheets'
  | 'slides'
  | 'planning'
  | 'imageEditor'
  | 'account'
  | 'history'
  | 'gallery'
  | 'files'
  | ToolRoute;

/** The route of an AI tool. It contains the id of the tool. */
export type ToolRoute = `ai/${string}`;

export interface PageProps {
  /** The parameters in the address, for example the id of a board. */
  params: Readonly<Record<string, string>>;
  /** The route of a page that this page shows inside itself, if there is one. */
  inner?: string | undefined;
}

export interface PageEntry {
  title: TextKey;
  icon: LucideIcon;
  /** Loads the module when the page is opened for the first time. */
  load: () => Promise<{ default: ComponentType<PageProps> }>;
  /** Set for pages that need parameters, such as a single project. Search and menus don't offer them by name. */
  ofOne?: true;
  /**
   * The route of the page that shows this one inside itself. The outer page stays mounted when the user switches
   * between its inner pages.
   */
  within?: PageRoute;
}

export type RoutedPage = PageEntry & { route: PageRoute };

let pages: readonly RoutedPage[] = [];

export function registerPages(table: Readonly<Record<PageRoute, PageEntry>>): void {
  pages = Object.entries(table).map(([route, entry]) => ({ ...entry, route: route as PageRoute }));
}

export function allPages(): readonly RoutedPage[] {
  return pages;
}

export function pageAt(route: string): RoutedPage | undefined {
  return pages.find((page) => page.route === route);
}

/** Returns the route of the page that fills the window: the page itself, or the one that contains it. */
export function outerPageOf(route: string): string {
  return pageAt(route)?.within ?? route;
}
