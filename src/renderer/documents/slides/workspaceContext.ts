import { createContext, useContext } from 'react';
import { useStore } from 'zustand';
import type { EditorState } from './editor/createEditor.ts';
import type { Workspace } from './editor/createWorkspace.ts';
import type { SlideState } from './session/slideState.ts';

export const WorkspaceContext = createContext<Workspace | null>(null);

/** Throws outside of a `SlideWorkspace`, and until its canvas has been created. */
export function useWorkspace(): Workspace {
  const workspace = useContext(WorkspaceContext);
  if (!workspace) throw new Error('There is no workspace around this component.');
  return workspace;
}

export function useEditor<Part>(select: (state: EditorState) => Part): Part {
  return useStore(useWorkspace().editor.store, select);
}

export function useSlides<Part>(select: (state: SlideState) => Part): Part {
  return useStore(useWorkspace().session.store, select);
}
