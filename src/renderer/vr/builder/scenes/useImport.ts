import { useStore } from 'zustand';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import { TEXT_FIELD } from '../../../board/keyboard/isEditableTarget.ts';
import { chooseFiles } from '../../../bridge/index.ts';
import { importProgress, importScenes, PICTURES } from '../tour/importFiles.ts';
import { tourSession } from '../tour/tourSession.ts';
import { useWorkspace } from '../workspaceContext.ts';

/** Imports panoramas as new scenes and shows the first one. */
export function useImport() {
  const { showScene, typeId } = useWorkspace();
  const progress = useStore(importProgress);
  const add = async (files: readonly File[]) => {
    const input = watchInput();
    const firstId = await importScenes(files, typeId);
    // An import can take minutes. If the user has begun something else meanwhile, the next click or letter belongs to the
    // scene that is shown: it may be for a name, a hotspot, a plan or an initial view.
    const isWorking = input.stop() || document.activeElement?.matches(TEXT_FIELD);
    // The import may have been undone, or another tour opened.
    const { project } = tourSession.store.getState();
    if (firstId && !isWorking && project && memberOf(project.scenes, firstId)) showScene(firstId);
  };
  return { add, choose: async () => add(await chooseFiles(PICTURES)), progress, isBusy: progress !== null };
}

/** `stop` returns whether the user has clicked or pressed a key since. */
function watchInput() {
  const watching = new AbortController();
  let isUsed = false;
  for (const type of ['pointerdown', 'keydown']) {
    addEventListener(
      type,
      () => {
        isUsed = true;
      },
      { capture: true, signal: watching.signal },
    );
  }
  return {
    stop(): boolean {
      watching.abort();
      return isUsed;
    },
  };
}
