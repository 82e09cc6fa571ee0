import { useRef } from 'react';
import { useStore } from 'zustand';
import { memberOf } from '../../../../shared/vr/values.ts';
import { chooseFiles } from '../../../bridge/index.ts';
import { importProgress, importScenes, PICTURES } from '../tour/importFiles.ts';
import { tourSession } from '../tour/tourSession.ts';
import { useWorkspace } from '../workspaceContext.ts';

const TEXT_FIELDS = 'input:not([type="checkbox"], [type="range"], [readonly]), textarea, [contenteditable="true"]';

/** Imports panoramas as new scenes and shows the first one. */
export function useImport() {
  const workspace = useWorkspace();
  const newest = useRef(workspace);
  newest.current = workspace;
  const { showScene, typeId } = workspace;
  const progress = useStore(importProgress);
  const add = async (files: readonly File[]) => {
    const firstId = await importScenes(files, typeId);
    // An import can take minutes. The rest of a name that the user is typing would go to the new scene, and so would a
    // hotspot that the user is placing.
    const isTyping = document.activeElement?.matches(TEXT_FIELDS);
    const isPlacing = newest.current.placing !== null || newest.current.selection !== null;
    // The import may have been undone, or another tour opened.
    const { project } = tourSession.store.getState();
    if (firstId && !isTyping && !isPlacing && project && memberOf(project.scenes, firstId)) showScene(firstId);
  };
  return { add, choose: async () => add(await chooseFiles(PICTURES)), progress, isBusy: progress !== null };
}
