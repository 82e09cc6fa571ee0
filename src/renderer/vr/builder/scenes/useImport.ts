import { useStore } from 'zustand';
import { chooseFiles } from '../../../bridge/index.ts';
import { importProgress, importScenes, PICTURES } from '../tour/importFiles.ts';
import { useWorkspace } from '../workspaceContext.ts';

/** Imports panoramas as new scenes and shows the first one. */
export function useImport() {
  const { showScene, typeId } = useWorkspace();
  const progress = useStore(importProgress);
  const add = async (files: readonly File[]) => {
    const firstId = await importScenes(files, typeId);
    if (firstId) showScene(firstId);
  };
  return { add, choose: async () => add(await chooseFiles(PICTURES)), progress, isBusy: progress !== null };
}
