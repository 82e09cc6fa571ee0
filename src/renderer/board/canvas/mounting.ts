/**
 * Decides which nodes are drawn whole. Only those around the visible part are, and none while there are so many that
 * each is small; the far view draws the rest. New ones come a few a frame, so that the hand never waits for them.
 */
import type { StoreApi } from 'zustand/vanilla';
import { grown, overlaps, type Rect } from '../../../shared/board/geometry/rects.ts';
import type { CanvasState } from './canvas.ts';
import type { Scene, SceneItem } from './scene.ts';
import type { ViewportControl } from './viewportControl.ts';

/** More whole nodes than this cost more than they show. */
const MOST_MOUNTED = 260;
/** Once nodes are drawn whole they stay so a little longer, or the view would flicker at the border. */
const MOST_KEPT = 320;
const MOUNTED_A_FRAME = 24;
/** How long the view has to rest before it counts as standing. */
const REST_MS = 140;
/** Drawn ahead on every side, as a share of what is visible. */
const AHEAD = 0.3;

export interface View {
  state: StoreApi<CanvasState>;
  viewport: ViewportControl;
}

/** Answers the function that ends it. */
export function followView({ state, viewport }: View): () => void {
  let resting: ReturnType<typeof setTimeout> | undefined;
  let frame = 0;

  function mountNext(): void {
    frame = 0;
    const { scene, mounted, editing, cells } = state.getState();
    const next = nextMounted({ scene, visible: viewport.visible(), mounted, written: editing ?? cells?.nodeId });
    if (next === mounted) return;
    state.setState({ mounted: next });
    schedule();
  }

  function schedule(): void {
    if (!state.getState().isMoving) frame ||= requestAnimationFrame(mountNext);
  }

  function rest(): void {
    state.setState({ isMoving: false, restZoom: viewport.get().zoom });
    schedule();
  }

  const releaseViewport = viewport.subscribe(() => {
    if (!state.getState().isMoving) state.setState({ isMoving: true });
    clearTimeout(resting);
    resting = setTimeout(rest, REST_MS);
  });
  const releaseScene = state.subscribe(({ scene, editing, cells }, before) => {
    if (scene !== before.scene || editing !== before.editing || cells !== before.cells) schedule();
  });
  schedule();

  return () => {
    releaseViewport();
    releaseScene();
    clearTimeout(resting);
    cancelAnimationFrame(frame);
  };
}

interface Mounting {
  scene: Scene;
  visible: Rect;
  mounted: ReadonlySet<string>;
  /** The node that somebody writes in is drawn whole wherever it is. */
  written: string | undefined;
}

/** One step towards what should be drawn whole; the very same set when nothing is left to do. */
function nextMounted({ scene, visible, mounted, written }: Mounting): ReadonlySet<string> {
  const isNear = [...mounted].some((id) => id !== written);
  const wanted = new Set(wantedNodes(scene, visible, isNear ? MOST_KEPT : MOST_MOUNTED));
  if (written && scene.byId.has(written)) wanted.add(written);
  const staying = [...mounted].filter((id) => wanted.has(id));
  const missing = [...wanted].filter((id) => !mounted.has(id)).slice(0, MOUNTED_A_FRAME);
  if (!missing.length && staying.length === mounted.size) return mounted;
  return new Set([...staying, ...missing]);
}

/** What is visible comes first, then what lies ahead. */
function wantedNodes(scene: Scene, visible: Rect, most: number): ReadonlySet<string> {
  const ahead = grown(visible, visible.width * AHEAD, visible.height * AHEAD);
  const near: SceneItem[] = [];
  const around: SceneItem[] = [];
  for (const item of scene.items) {
    if (overlaps(item, visible)) near.push(item);
    else if (overlaps(item, ahead)) around.push(item);
    if (near.length > most) return new Set();
  }
  return new Set([...near, ...around.slice(0, most - near.length)].map(({ id }) => id));
}
