/** Settings that an action asks for before it starts. They open at the toolbar of the selection. */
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

/** For the `run` of a `BoardAction` that is about one node. */
export const askForSettings = (Settings: ComponentType<ActionSettingsProps>) => () =>
  actionSettings.setState({ Settings });

export const closeActionSettings = () => actionSettings.setState({ Settings: null });
