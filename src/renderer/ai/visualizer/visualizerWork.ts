/**
 * The state of one picture: its surfaces, their selections and the perspective. Everything is saved on this computer
 * shortly after each change, and restored when the picture is opened again, also after a restart.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import { type CancelableInserts, createCancelableInserts } from '../../../shared/async/cancelableInserts.ts';
import { createDebouncedRun } from '../../../shared/async/debouncedRun.ts';
import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import type { Size } from '../../../shared/board/model.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import type { MaskDraft } from '../../../shared/vision/caches.ts';
import type { SurfaceType } from '../../../shared/vision/masks.ts';
import type { RoomCage } from '../../../shared/vision/roomCage.ts';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import { windowClose } from '../../platform/closing/index.ts';
import { createDrafts } from '../../platform/drafts/drafts.ts';
import { readLargePicture } from '../kit/mask/largePicture.ts';
import { type MaskShape, shapeOfAlpha } from '../kit/mask/maskShapes.ts';
import { estimateRoom } from '../vision/estimateRoom.ts';
import { percentOf } from '../vision/modelProgress.ts';
import { cageFromVanishingPoint } from '../vision/roomCage.ts';
import { clearMaskDraft, loadMaskDraft, saveMaskDraft } from '../vision/visionCaches.ts';
import { withGuides } from './planes/cage.ts';
import { newSurface, readPlan, type VisualizerPlan, type VisualizerSurface } from './surfaces.ts';
import { readSelection } from './visualizerDrawing.ts';

export interface VisualizerState extends VisualizerPlan {
  /** The original photo. The light of the room is taken from it, even if a layer has already changed a material. */
  photoId: string;
  /** False while the saved selections are being loaded. */
  isReady: boolean;
  isEstimating: boolean;
  /** The download progress of the model for the estimate. Null if nothing is being downloaded. */
  modelPercent: number | null;
  selectedId: string;
  /** Keyed by surface id. */
  masks: Readonly<Record<string, readonly MaskShape[]>>;
  past: readonly VisualizerStep[];
  future: readonly VisualizerStep[];
}

/** The state before a change, for undo and redo. */
type VisualizerStep = Pick<
  VisualizerState,
  'surfaces' | 'masks' | 'cage' | 'cageOrigin' | 'measuredPlanes' | 'selectedId'
>;

export interface VisualizerWork {
  key: string;
  store: StoreApi<VisualizerState>;
  select(surfaceId: string): void;
  addSurface(type: SurfaceType): void;
  removeSurface(surfaceId: string): void;
  changeSurface(surfaceId: string, changes: Partial<Omit<VisualizerSurface, 'id'>>): void;
  drawMask(surfaceId: string, shape: MaskShape): void;
  dragCage(cage: RoomCage): void;
  addLayer(layerId: string): void;
  /** Measures the room again, and discards the user's changes to the cage. Returns false if that failed. */
  estimate(): Promise<boolean>;
  /** Selections that are still being detected. Undo cancels them. */
  inserts: CancelableInserts;
  undo(): void;
  redo(): void;
  /** Replaces everything by the surfaces of a result. The user can undo this. */
  restore(result: SavedSurfaces): void;
  /** Resolves when the saved surfaces are in memory. */
  loaded: Promise<void>;
}

export interface OpenWork {
  /**
   * Identifies the picture and its photo. It stays the same when the picture gets new layers, so that the selections can be
   * found again.
   */
  key: string;
  /** The current picture, including its layers. */
  assetId: string;
  /** The picture without its layers. */
  photoId: string;
  assets: ReadableAssets;
  /** The size of the picture. */
  size: Size;
}

export interface SavedSurfaces {
  plan: VisualizerPlan;
  masks: Readonly<Record<string, MaskShape>>;
}

const plans = createDrafts('material-visualizer');
/** Selections are saved one after another, so that an older one can't overwrite a newer one. */
const saving = createKeyedQueue();
const SAVE_DELAYS = { delayMs: 400, maxWaitMs: 3_000 };
const START_CAGE = cageFromVanishingPoint({ x: 0.5, y: 0.5 });
/**
 * The maximum size of saved selections. Saving the full size of a large photo would block the window after every
 * stroke.
 */
const SAVED_SIDE = 2048;
/** Selections contain pictures, so older ones are read from the disk again. */
const MOST_WORKS = 4;
const MOST_STEPS = 100;

const works = new Map<string, VisualizerWork>();

export function openWork(options: OpenWork): VisualizerWork {
  const { key } = options;
  const work = works.get(key) ?? createWork(options);
  works.delete(key);
  works.set(key, work);
  const [oldest = ''] = works.keys();
  if (works.size > MOST_WORKS) works.delete(oldest);
  return work;
}

function createWork({ key, assetId, photoId, assets, size }: OpenWork): VisualizerWork {
  const draft = plans.of(key);
  const first = newSurface('floor', []);
  const store = createStore<VisualizerState>(() => ({
    surfaces: [first],
    cage: null,
    cageOrigin: 'default',
    measuredPlanes: [],
    layerIds: [],
    selectedId: first.id,
    masks: {},
    photoId,
    isReady: false,
    isEstimating: false,
    modelPercent: null,
    past: [],
    future: [],
  }));
  /** Successive changes with the same key are undone in one step, for example those of one slider. */
  let lastKey: string | null = null;
  const inserts = createCancelableInserts(() => store.getState().past.at(-1));
  const unsavedMasks = new Set<string>();
  /** Surfaces whose saved selection could not be read now. It must not be deleted. */
  const unreadable = new Set<string>();
  const save = createDebouncedRun(() => void saveNow(), SAVE_DELAYS);
  /** Set while there are unsaved changes, so that the window saves them before it closes. */
  let releaseWindow: (() => void) | null = null;

  function scheduleSave(): void {
    releaseWindow ??= windowClose.holdWork({ freeze() {}, thaw() {}, drain: saveNow });
    save.schedule();
  }

  async function saveNow(): Promise<void> {
    save.cancel();
    const release = releaseWindow;
    // A change during this save must hold the window again.
    releaseWindow = null;
    await saving.run(key, saveAll).finally(() => release?.());
  }

  async function load(): Promise<void> {
    const plan = readPlan(await draft.read());
    const masks: Record<string, readonly MaskShape[]> = {};
    for (const { id } of plan.surfaces) {
      const shape = await loadSelection(maskKey(key, id));
      if (shape === 'unreadable') unreadable.add(id);
      else if (shape) masks[id] = [shape];
    }
    store.setState({ ...plan, masks, selectedId: plan.surfaces[0]?.id ?? first.id, isReady: true });
  }

  function change(changes: Partial<VisualizerStep>, key: string | null = null): void {
    const state = store.getState();
    const isContinued = key !== null && key === lastKey;
    const past = isContinued ? state.past : [...state.past, stepOf(state)].slice(-MOST_STEPS);
    lastKey = key;
    store.setState({ ...changes, past, future: [] });
    scheduleSave();
  }

  function move(from: 'past' | 'future', to: 'past' | 'future'): void {
    const state = store.getState();
    const step = state[from].at(-1);
    if (!step) return;
    for (const id of Object.keys({ ...state.masks, ...step.masks })) {
      if (memberOf(state.masks, id) !== memberOf(step.masks, id)) unsavedMasks.add(id);
    }
    lastKey = null;
    store.setState({ ...step, [from]: state[from].slice(0, -1), [to]: [...state[to], stepOf(state)] });
    scheduleSave();
  }

  /** Not an undo step: if the user has selected something in the meantime, undoing that must not remove the perspective. */
  function showFirstEstimate(estimated: Partial<VisualizerStep>): void {
    const complete = (step: VisualizerStep) => (step.cage ? step : { ...step, ...estimated });
    const show = () =>
      store.setState(({ past, future }) => ({ ...estimated, past: past.map(complete), future: future.map(complete) }));
    // Undo can then still cancel a selection that is being searched for.
    void inserts.run(async ({ apply }) => apply(show));
  }

  async function estimate(): Promise<boolean> {
    let isMeasured = true;
    store.setState({ isEstimating: true });
    try {
      const room = await estimateRoom(await readLargePicture(assets, assetId), {
        onModelProgress: (progress) => store.setState({ modelPercent: percentOf(progress) }),
      });
      // The edges end at the border of the picture, where the user can grab them.
      const cage = withGuides(room.cage, room.vanishingPoint);
      const estimated = { cage, cageOrigin: room.source, measuredPlanes: room.planes };
      if (store.getState().cage) change(estimated);
      else {
        showFirstEstimate(estimated);
        scheduleSave();
      }
    } catch (error) {
      console.warn('[MaterialVisualizer] the room could not be estimated:', messageOf(error));
      isMeasured = false;
      if (!store.getState().cage) showFirstEstimate({ cage: START_CAGE });
    }
    store.setState({ isEstimating: false, modelPercent: null });
    return isMeasured;
  }

  async function saveAll(): Promise<void> {
    const { surfaces, cage, cageOrigin, measuredPlanes, layerIds } = store.getState();
    await draft.write({ surfaces, cage, cageOrigin, measuredPlanes, layerIds });
    for (const id of [...unsavedMasks]) {
      unsavedMasks.delete(id);
      try {
        await saveSelection(id);
      } catch (error) {
        // Try again with the next change.
        unsavedMasks.add(id);
        console.warn('[MaterialVisualizer] a selection could not be saved:', messageOf(error));
      }
    }
  }

  /** Reads the latest state, because the user may have continued while the previous selection was being saved. */
  async function saveSelection(id: string): Promise<void> {
    const { surfaces, masks, cage, cageOrigin } = store.getState();
    const type = surfaces.find((surface) => surface.id === id)?.type;
    const shapes = memberOf(masks, id) ?? [];
    if (type && !memberOf(masks, id) && unreadable.has(id)) return;
    if (!type || !shapes.length) return clearMaskDraft(maskKey(key, id));
    return saveMaskDraft(maskKey(key, id), await draftOf(shapes, { size, type, cage, cageOrigin }));
  }

  const loaded = load().catch((error) => {
    console.warn('[MaterialVisualizer] the last selections could not be read:', messageOf(error));
    store.setState({ isReady: true, cage: START_CAGE });
  });
  void loaded.then(() => (store.getState().cage ? undefined : estimate()));

  return {
    key,
    store,
    loaded,
    select: (selectedId) => store.setState({ selectedId }),
    addSurface(type) {
      const { surfaces } = store.getState();
      const added = newSurface(type, surfaces);
      // A removed surface may have had the same id, and its selection may still be on the disk.
      unsavedMasks.add(added.id);
      change({ surfaces: [...surfaces, added], selectedId: added.id });
    },
    removeSurface(surfaceId) {
      const { surfaces, masks, selectedId } = store.getState();
      const left = surfaces.filter(({ id }) => id !== surfaceId);
      const next = left.length ? left : [newSurface('floor', [])];
      unsavedMasks.add(surfaceId);
      change({
        surfaces: next,
        masks: { ...masks, [surfaceId]: [] },
        selectedId: next.some(({ id }) => id === selectedId) ? selectedId : (next.at(-1)?.id ?? ''),
      });
    },
    changeSurface(surfaceId, changes) {
      const { surfaces } = store.getState();
      const before = surfaces.find(({ id }) => id === surfaceId);
      if (!before) return;
      const next = surfaces.map((surface) => (surface === before ? { ...surface, ...changes } : surface));
      change({ surfaces: next }, changes.material ? null : changeKeyOf(before, changes));
    },
    drawMask(surfaceId, shape) {
      const { masks } = store.getState();
      unsavedMasks.add(surfaceId);
      change({ masks: { ...masks, [surfaceId]: [...(memberOf(masks, surfaceId) ?? []), shape] } });
    },
    dragCage: (cage) => change({ cage, cageOrigin: 'user', measuredPlanes: [] }, 'cage'),
    addLayer(layerId) {
      store.setState(({ layerIds }) => ({ layerIds: [...layerIds, layerId] }));
      scheduleSave();
    },
    estimate,
    inserts,
    undo() {
      if (!inserts.cancelLatest()) move('past', 'future');
    },
    redo: () => move('future', 'past'),
    restore({ plan: { surfaces, cage, cageOrigin, measuredPlanes }, masks: restored }) {
      const masks = Object.fromEntries(
        surfaces.map(({ id }) => {
          const shape = memberOf(restored, id);
          return [id, shape ? [shape] : []];
        }),
      );
      for (const id of Object.keys({ ...store.getState().masks, ...masks })) unsavedMasks.add(id);
      const selectedId = surfaces[0]?.id ?? first.id;
      change({ surfaces, masks, selectedId, ...(cage && { cage, cageOrigin, measuredPlanes }) });
    },
  };
}

export function hasSelections({ store }: Pick<VisualizerWork, 'store'>): boolean {
  return Object.values(store.getState().masks).some((shapes) => shapes.length > 0);
}

function stepOf(state: VisualizerState): VisualizerStep {
  const { surfaces, masks, cage, cageOrigin, measuredPlanes, selectedId } = state;
  return { surfaces, masks, cage, cageOrigin, measuredPlanes, selectedId };
}

/** Returns which settings have changed, for example "2 laying.scale". */
function changeKeyOf(before: VisualizerSurface, changes: Partial<VisualizerSurface>): string {
  const changed = Object.entries(changes).flatMap(([group, value]) => {
    const old = recordOf(before[group as keyof VisualizerSurface]);
    const fields = Object.entries(recordOf(value)).filter(([field, each]) => each !== old[field]);
    return fields.map(([field]) => `${group}.${field}`);
  });
  return `${before.id} ${changed}`;
}

/** The first surface uses the key of the picture itself. */
function maskKey(key: string, surfaceId: string): string {
  return surfaceId === '1' ? `asset:${key}` : `asset:${key}:${surfaceId}`;
}

async function loadSelection(key: string): Promise<MaskShape | 'unreadable' | null> {
  // Without this, one unreadable selection would hide all surfaces, and the next change would overwrite them.
  const found = await loadMaskDraft(key).catch((error) => {
    console.warn('[MaterialVisualizer] a selection could not be read:', messageOf(error));
    return 'unreadable' as const;
  });
  if (!found || found === 'unreadable') return found;
  const { alphaWidth: width, alphaHeight: height, alphaBytes: alpha } = found;
  return shapeOfAlpha({ width, height, alpha });
}

interface DraftFacts extends Pick<VisualizerPlan, 'cage' | 'cageOrigin'> {
  size: Size;
  type: SurfaceType;
}

async function draftOf(shapes: readonly MaskShape[], { size, type, cage, cageOrigin }: DraftFacts): Promise<MaskDraft> {
  const scale = Math.min(1, SAVED_SIDE / Math.max(size.width, size.height));
  const { width, height, alpha } = await readSelection(shapes, {
    width: Math.round(size.width * scale),
    height: Math.round(size.height * scale),
  });
  let activePixels = 0;
  for (const value of alpha) if (value > 0) activePixels += 1;
  return {
    alphaWidth: width,
    alphaHeight: height,
    alphaBytes: alpha,
    preprocessMeta: { naturalWidth: size.width, naturalHeight: size.height },
    prompt: { points: [], box: null },
    perspective: cage && { cage: { points: cage }, cageOrigin: cageOrigin === 'user' ? 'user' : 'auto' },
    surfaceType: type,
    stats: { activePixels },
  };
}
