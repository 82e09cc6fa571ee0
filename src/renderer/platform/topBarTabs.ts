import { create } from 'zustand';

export interface TopBarTab {
  id: string;
  title: string;
  current: boolean;
  open: () => void;
  close?: () => void;
  /** Missing if the account may not rename the tab. */
  rename?: (name: string) => void;
}

interface TopBarTabs {
  tabs: readonly TopBarTab[];
}

export const useTopBarTabs = create<TopBarTabs>(() => ({ tabs: [] }));

/** Sets the tabs that the top bar shows. Called by the module that manages the open boards. */
export function showTopBarTabs(tabs: readonly TopBarTab[]): void {
  useTopBarTabs.setState({ tabs });
}
