import { create } from 'zustand';

export interface TopBarTab {
  id: string;
  title: string;
  current: boolean;
  open: () => void;
  close?: () => void;
  /** Only for tabs whose name the account may change. */
  rename?: (name: string) => void;
}

interface TopBarTabs {
  tabs: readonly TopBarTab[];
}

export const useTopBarTabs = create<TopBarTabs>(() => ({ tabs: [] }));

/** Whoever keeps the open boards says here which tabs the top bar shows. */
export function showTopBarTabs(tabs: readonly TopBarTab[]): void {
  useTopBarTabs.setState({ tabs });
}
