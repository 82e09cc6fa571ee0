/** Imports files of this computer into the open tour. */
import { createStore } from 'zustand';
import type { VrMediaKind } from '../../../../shared/channels/vrBuilder.ts';
import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import { nameWithoutExtension } from '../../../../shared/records/texts.ts';
import type { VrImageRef, VrProject, VrScene } from '../../../../shared/vr/model.ts';
import { chooseFile, invokeMain, pathForFile } from '../../../bridge/index.ts';
import { i18n } from '../../../locales/index.ts';
import { createFileNotices, type FileNotices } from '../../../platform/errors/fileNotices.ts';
import { addToast } from '../../../ui/index.ts';
import { failureText } from './failureText.ts';
import { shrinkLargePanorama } from './largePanoramas.ts';
import { canPlay } from './playableMedia.ts';
import { addScene, setSceneImage, type TourEdit } from './tourEdits.ts';
import { answerOf, tourSession } from './tourSession.ts';

export const PICTURES = '.jpg,.jpeg,.png,.webp';
const MEDIA_FILES: Readonly<Record<VrMediaKind, string>> = {
  image: `${PICTURES},.gif`,
  video: '.mp4,.webm,.mov,.m4v',
  audio: '.mp3,.m4a,.wav',
  floorplan: PICTURES,
};

/** The formats that all browsers play. */
const PLAYABLE_FORMATS = { video: 'MP4 (H.264)', audio: 'MP3' } as const;

/** The progress of all running imports together, or null. */
export const importProgress = createStore<{ done: number; count: number } | null>(() => null);

const mediaFilesLeft = createStore(() => 0);

/** Returns the number of files that would be missing in the tour if the window closed now. */
export function countFilesLeft(): number {
  const { done, count } = importProgress.getState() ?? { done: 0, count: 0 };
  return count - done + mediaFilesLeft.getState();
}

/** Resolves when all files are in the tour. */
export async function whenAllFilesAdded(): Promise<void> {
  while (countFilesLeft() > 0) {
    await new Promise<void>((resolve) => {
      const stops = [importProgress, mediaFilesLeft].map((store) =>
        store.subscribe(() => {
          for (const stop of stops) stop();
          resolve();
        }),
      );
    });
    // A media file is counted as added just before the panel that has requested it puts it into the tour.
    await new Promise((resolve) => setTimeout(resolve));
  }
}

/** Throws while files are being added: a publication or an export that starts now would not contain them. */
export function requireAllFiles(): void {
  if (countFilesLeft() > 0) throw codedError('vr_files_left');
}

/** Adds the scenes to the tour that is open now, and to the given type, even if the user opens others meanwhile. */
export async function importScenes(files: readonly File[], shownTypeId: string): Promise<string | null> {
  let firstId: string | null = null;
  await importIntoTour(files, shownTypeId, (scene) => {
    firstId ??= scene.id ?? null;
    return addScene(scene);
  });
  return firstId;
}

export interface SceneImageFile {
  file: File;
  sceneId: string;
}

/** Imports the panoramas that existing scenes show in one option set. */
export async function importSceneImages(setId: string, choices: readonly SceneImageFile[]): Promise<void> {
  const sceneIds = new Map(choices.map(({ file, sceneId }) => [file, sceneId]));
  await importIntoTour([...sceneIds.keys()], '', ({ image }, file) =>
    setSceneImage(sceneIds.get(file) ?? '', setId, image),
  );
}

/** All edits are undone in one step. */
async function importIntoTour(
  files: readonly File[],
  shownTypeId: string,
  editFor: (scene: VrScene, file: File) => TourEdit,
): Promise<void> {
  // If the user has canceled the file dialog, undone edits must remain available for redo.
  if (files.length === 0) return;
  const tourId = tourSession.store.getState().project?.id;
  const step = `import ${crypto.randomUUID()}`;
  tourSession.startStep(step);
  let missed = 0;
  await eachFile(files, async (file, notify) => {
    const { project } = tourSession.store.getState();
    const typeId = project?.types.some(({ id }) => id === shownTypeId) ? shownTypeId : project?.activeTypeId;
    const scene = project?.id === tourId ? await importPanorama(file, notify, typeId) : null;
    if (scene) tourSession.extendStep(step, editFor(scene, file));
    else missed += 1;
  });
  tourSession.endStep(step);
  if (missed > 0) showMissed(missed);
}

function showMissed(count: number): void {
  addToast({ type: 'warning', message: i18n.t('vrBuilder:scenes.notAdded', { count }), duration: 0 });
}

/** Lets the user choose the panorama of another option set. Only the image of the imported scene is used. */
export async function choosePanorama(): Promise<VrImageRef | null> {
  const file = await chooseFile(PICTURES);
  let image: VrImageRef | null = null;
  if (file) {
    await eachFile([file], async (_, notify) => {
      image = (await importPanorama(file, notify))?.image ?? null;
      if (!image) showMissed(1);
    });
  }
  return image;
}

export async function chooseMedia(kind: VrMediaKind) {
  const file = await chooseFile(MEDIA_FILES[kind]);
  return file ? importMedia(kind, file) : null;
}

/** Returns null if the file can't be added. The user has already been informed. */
export async function importMedia(kind: VrMediaKind, file: File) {
  const { project } = tourSession.store.getState();
  if (!project) return null;
  mediaFilesLeft.setState((count) => count + 1, true);
  try {
    const sent = { projectId: project.id, kind, ...(await contentOf(file)) };
    const { asset } = answerOf(await invokeMain('vr-builder:import-media', sent));
    if ((kind === 'video' || kind === 'audio') && !(await canPlay(file, kind))) {
      const message = i18n.t('vrBuilder:failures.notPlayable', { format: PLAYABLE_FORMATS[kind] });
      addToast({ type: 'warning', title: file.name, message });
    }
    if (await canTake(project)) return { asset, fileName: file.name };
    showMissed(1);
    return null;
  } catch (error) {
    addToast({ type: 'error', title: file.name, message: failureText(messageOf(error)) });
    return null;
  } finally {
    mediaFilesLeft.setState((count) => count - 1, true);
  }
}

/** Returns null if the tour was closed in the meantime, or can't be edited any more. */
async function importPanorama(file: File, notify: FileNotices, typeId?: string): Promise<VrScene | null> {
  const { project } = tourSession.store.getState();
  if (!project) return null;
  const sceneName = nameWithoutExtension(file.name);
  const type = { typeId: typeId ?? project.activeTypeId };
  const sent = { projectId: project.id, sceneName, ...type, ...(await contentOf(file)) };
  const { scene } = await invokeMain('vr-builder:import-panorama', sent)
    .then(answerOf)
    .catch(async (error) => {
      const isRefused = messageOf(error) === 'vr_panorama_type_unsupported';
      const fileBytesOrPath = isRefused ? await shrinkLargePanorama(file) : null;
      if (!fileBytesOrPath) throw error;
      return answerOf(await invokeMain('vr-builder:import-panorama', { ...sent, fileBytesOrPath }));
    });
  if (!isPanorama(scene.image)) {
    notify(file.name, i18n.t('vrBuilder:failures.notPanorama'), { type: 'warning' });
  }
  return (await canTake(project)) ? scene : null;
}

/** An import can take minutes. Meanwhile, the tour may be closed, or be loaded again because a colleague has edited it. */
export async function canTake({ id }: VrProject): Promise<boolean> {
  return (await tourSession.whenEditable()) && tourSession.store.getState().project?.id === id;
}

/** Panoramas are twice as wide as high. Ordinary photos can be imported too, but the viewer would distort them. */
function isPanorama({ width, height }: VrImageRef): boolean {
  return !width || !height || Math.abs(width / height - 2) < 0.1;
}

/** Processes the files one after another. If one fails, the others are still processed. */
async function eachFile(
  files: readonly File[],
  run: (file: File, notify: FileNotices) => Promise<void>,
): Promise<void> {
  const notify = createFileNotices();
  advanceImport({ count: files.length });
  for (const file of files) {
    try {
      await run(file, notify);
    } catch (error) {
      notify(file.name, failureText(messageOf(error)));
    }
    advanceImport({ done: 1 });
  }
}

/** Several imports can run at the same time. */
function advanceImport(by: { done?: number; count?: number }): void {
  const before = importProgress.getState() ?? { done: 0, count: 0 };
  const next = { done: before.done + (by.done ?? 0), count: before.count + (by.count ?? 0) };
  importProgress.setState(next.done < next.count ? next : null, true);
}

/**
 * Sends the path if there is one, so that large files are not copied through the bridge. Files without a path, such as
 * pasted images, are sent as bytes.
 */
async function contentOf(file: File) {
  const path = pathForFile(file);
  return { fileName: file.name, fileBytesOrPath: path || new Uint8Array(await file.arrayBuffer()) };
}
