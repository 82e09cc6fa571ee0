import { createContext, useContext } from 'react';
import type { VrHotspotDesignKind, VrInitialView, VrProject, VrScene } from '../../../shared/vr/model.ts';
import type { TourEdit } from './tour/tourEdits.ts';

export interface HotspotSelection {
  kind: VrHotspotDesignKind;
  id: string;
}

/** The state that the panels share: the open tour, the scene that is shown, and the selection. */
export interface WorkspaceValue {
  project: VrProject;
  /** Edits with the same name are undone together if they follow each other closely. */
  edit(change: TourEdit, name?: string): void;
  isReadOnly: boolean;
  /** The type whose scenes and plans are shown. */
  typeId: string;
  showType(id: string): void;
  sceneId: string | null;
  scene: VrScene | null;
  showScene(id: string | null): void;
  selection: HotspotSelection | null;
  select(selection: HotspotSelection | null): void;
  placing: VrHotspotDesignKind | null;
  setPlacing(kind: VrHotspotDesignKind | null): void;
  currentView(): VrInitialView | null;
  /** Turns the panorama to this view. */
  lookAt(view: VrInitialView): void;
}

export const WorkspaceContext = createContext<WorkspaceValue | null>(null);

export function useWorkspace(): WorkspaceValue {
  const value = useContext(WorkspaceContext);
  if (!value) throw new Error('The panel stands outside of the workspace');
  return value;
}
