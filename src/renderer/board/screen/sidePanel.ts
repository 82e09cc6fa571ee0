/**
 * Stores which panel is open beside the board. There is only one at a time, and it stays open when another board is
 * opened.
 */
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';

export type BoardPanel = 'history' | 'styles' | 'layers' | 'reviews' | 'files';

const sidePanel = createStore<{ shown: BoardPanel | null }>(() => ({ shown: null }));

export const useIsPanelOpen = (panel: BoardPanel) => useStore(sidePanel, ({ shown }) => shown === panel);
export const showPanel = (shown: BoardPanel | null) => sidePanel.setState({ shown });
export const togglePanel = (panel: BoardPanel) =>
  sidePanel.setState(({ shown }) => ({ shown: shown === panel ? null : panel }));
