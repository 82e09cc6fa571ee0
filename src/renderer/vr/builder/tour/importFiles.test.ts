import { afterEach, expect, it, vi } from 'vitest';
import { createVrScene } from '../../../../shared/vr/scenes.ts';
import { createEmptyVrProject } from '../../../../shared/vr/vrProjectSchema.ts';
import { countFilesLeft, importSceneImages, importScenes, requireAllFiles } from './importFiles.ts';
import { leaveTour } from './openTour.ts';
import { tourSession } from './tourSession.ts';

const bridge = vi.hoisted(() => ({ invokeMain: vi.fn() }));
vi.mock('../../../bridge/index.ts', () => ({ ...bridge, pathForFile: ({ name }: File) => `/photos/${name}` }));
const ui = vi.hoisted(() => ({ addToast: vi.fn(), confirm: vi.fn() }));
vi.mock('../../../ui/index.ts', () => ui);
const panoramas = vi.hoisted(() => ({ shrinkLargePanorama: vi.fn() }));
vi.mock('./largePanoramas.ts', () => panoramas);
// Otherwise, the tour would be saved after the test.
afterEach(() => tourSession.close());

it('adds panoramas only to the tour for which they were chosen', async () => {
  tourSession.open({ project: createEmptyVrProject('Loft') });
  bridge.invokeMain.mockImplementationOnce(async () => {
    tourSession.open({ project: createEmptyVrProject('Attic') });
    return { success: true, scene: createVrScene({}) };
  });
  await importScenes([new File([], 'hall.jpg'), new File([], 'kitchen.jpg')], '');
  expect(tourSession.store.getState().project).toMatchObject({ title: 'Attic', scenes: {} });
  expect(bridge.invokeMain).toHaveBeenCalledTimes(1);
});

it('imports a smaller copy of a photo with too many pixels', async () => {
  tourSession.open({ project: createEmptyVrProject('Loft') });
  bridge.invokeMain.mockResolvedValueOnce({ success: false, error: 'vr_panorama_type_unsupported' });
  const smaller = new Uint8Array([1]);
  panoramas.shrinkLargePanorama.mockResolvedValueOnce(smaller);
  bridge.invokeMain.mockResolvedValueOnce({ success: true, scene: createVrScene({ id: 'hall' }) });
  await importScenes([new File([], 'hall.jpg')], '');
  expect(bridge.invokeMain.mock.lastCall?.[1]).toMatchObject({ sceneName: 'hall', fileBytesOrPath: smaller });
  expect(tourSession.store.getState().project?.scenes).toHaveProperty('hall');
});

it('asks before leaving a tour to which files are being added, and does not publish it yet', async () => {
  const project = createEmptyVrProject('Loft');
  tourSession.open({ project });
  const imported = Promise.withResolvers<object>();
  bridge.invokeMain.mockReturnValueOnce(imported.promise);
  const importing = importScenes([new File([], 'hall.jpg')], '');
  ui.confirm.mockResolvedValueOnce(false);
  expect(await leaveTour()).toBe(false);
  expect(requireAllFiles).toThrow('vr_files_left');
  imported.resolve({ success: true, scene: createVrScene({ id: 'hall' }) });
  await importing;
  expect(tourSession.store.getState().project?.scenes).toHaveProperty('hall');
  bridge.invokeMain.mockResolvedValueOnce({ success: true });
  expect(requireAllFiles).not.toThrow();
  expect(await leaveTour()).toBe(true);
  expect(ui.confirm).toHaveBeenCalledTimes(1);
});

it('says why a tour with edits that can’t be saved stays open', async () => {
  tourSession.open({ project: createEmptyVrProject('Loft') });
  tourSession.edit((project) => ({ ...project, title: 'Attic' }));
  bridge.invokeMain.mockResolvedValueOnce({ success: false, error: 'vr_team_source_forbidden' });
  expect(await leaveTour()).toBe(false);
  expect(ui.addToast).toHaveBeenCalledWith(expect.objectContaining({ type: 'error' }));
});

it('adds a panorama that arrives while the tour is being loaded again', async () => {
  const project = createEmptyVrProject('Loft');
  tourSession.open({ project });
  const newest = Promise.withResolvers<object>();
  let loading: Promise<void> | undefined;
  bridge.invokeMain.mockImplementationOnce(async () => {
    bridge.invokeMain.mockReturnValueOnce(newest.promise);
    loading = tourSession.load({ projectId: project.id });
    return { success: true, scene: createVrScene({ id: 'hall' }) };
  });
  const importing = importScenes([new File([], 'hall.jpg')], '');
  await vi.waitFor(() => expect(loading).toBeDefined());
  newest.resolve({ success: true, project: { ...project, title: 'Attic' } });
  await importing;
  expect(tourSession.store.getState().project).toMatchObject({ title: 'Attic', scenes: { hall: {} } });
});

it('adds panoramas to the type that is shown, even if an undo has made another one active', async () => {
  const project = createEmptyVrProject('Loft');
  const shown = { id: 'vr_type_shown', name: 'B', startSceneId: null };
  tourSession.open({ project: { ...project, types: [...project.types, shown] } });
  bridge.invokeMain.mockResolvedValueOnce({ success: true, scene: createVrScene({}) });
  await importScenes([new File([], 'hall.jpg')], shown.id);
  const request = expect.objectContaining({ typeId: shown.id });
  expect(bridge.invokeMain).toHaveBeenLastCalledWith('vr-builder:import-panorama', request);
});

it('adds the panoramas of an option set in one step, and counts the files of all running imports', async () => {
  const image = (assetId: string) => ({ assetId });
  const scenes = { a: createVrScene({ id: 'a' }), b: createVrScene({ id: 'b' }) };
  tourSession.open({ project: { ...createEmptyVrProject('Loft'), scenes } });
  const counted: number[] = [];
  bridge.invokeMain.mockImplementation(async (_channel, { sceneName }) => {
    counted.push(countFilesLeft());
    return { success: true, scene: createVrScene({ image: image(sceneName) }) };
  });
  const choices = ['a', 'b'].map((sceneId) => ({ sceneId, file: new File([], `${sceneId}-evening.jpg`) }));
  const evening = importSceneImages('evening', choices);
  await Promise.all([evening, importScenes([new File([], 'hall.jpg')], '')]);
  expect([Math.max(...counted), countFilesLeft()]).toEqual([3, 0]);
  const images = () =>
    ['a', 'b'].map((id) => tourSession.store.getState().project?.scenes[id]?.images.evening?.assetId);
  expect(images()).toEqual(['a-evening', 'b-evening']);
  while (tourSession.store.getState().canUndo && images()[0]) tourSession.undo();
  expect(images()).toEqual([undefined, undefined]);
});

it('keeps the redo history if the user cancels the file dialog', async () => {
  tourSession.open({ project: createEmptyVrProject('Loft') });
  tourSession.edit((project) => ({ ...project, title: 'Attic' }));
  tourSession.undo();
  await importScenes([], '');
  expect(tourSession.store.getState()).toMatchObject({ canUndo: false, canRedo: true });
});
