/**
 * Every page of the main window by its route. `app` fills the table; this module knows no page, so that every screen can
 * ask it and link to the others.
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

/** The page of an AI tool, by the id of the tool. */
export type ToolRoute = `ai/${string}`;

export interface PageProps {
  /** What the address says beside the route, for example a board's id. */
  params: Readonly<Record<string, string>>;
  /** The page that the address names, if this page shows it inside. */
  inner?: string | undefined;
}

export interface PageEntry {
  title: TextKey;
  icon: LucideIcon;
  /** Asked for when the page is opened for the first time. */
  load: () => Promise<{ default: ComponentType<PageProps> }>;
  /** Shows one thing that the address names, so nobody is led there by the page's own name. */
  ofOne?: true;
  /** Shown inside this page, which stays while its user moves between the pages that it holds. */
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

/** The page that fills the window at a route: the page itself, or the one that it is shown in. */
export function outerPageOf(route: string): string {
  return pageAt(route)?.within ?? route;
}
