/** Settings that an action needs before it starts. They open next to the selection toolbar. */
import type { ComponentType } from 'react';
import { createStore } from 'zustand/vanilla';
import type { SceneItem } from '../canvas/scene.ts';

export interface ActionSettingsProps {
  item: SceneItem;
  close: () => void;
}

export const actionSettings = createStore<{ Settings: ComponentType<ActionSettingsProps> | null }>(() => ({
  Settings: null,
}));

/** Returns the `run` function of a `BoardAction` that needs settings and applies to one node. */
export const askForSettings = (Settings: ComponentType<ActionSettingsProps>) => () =>
  actionSettings.setState({ Settings });

export const closeActionSettings = () => actionSettings.setState({ Settings: null });
