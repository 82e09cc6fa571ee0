/**
 * Decides which nodes are drawn whole. Only those around the visible part are, and none while there are so many that
 * each is small; the far view draws the rest. New ones come a few a frame, so that the hand never waits for them.
 */
import type { StoreApi } from 'zustand/vanilla';
import { grown, overlaps, type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import type { BoardContent, BoardEdge } from '../../../shared/board/model.ts';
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
  content: () => BoardContent;
}

/** Returns the function that ends it. */
export function followView({ state, viewport, content }: View): () => void {
  let resting: ReturnType<typeof setTimeout> | undefined;
  let frame = 0;

  function mountNext(): void {
    frame = 0;
    const { scene, mounted, editing, cells } = state.getState();
    const { edges } = content();
    const next = nextMounted({ scene, edges, visible: viewport.visible(), mounted, written: editing ?? cells?.nodeId });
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
    // A canvas that is shown again stands still until it is moved.
    state.setState({ isMoving: false });
  };
}

interface Mounting {
  scene: Scene;
  edges: readonly BoardEdge[];
  visible: Rect;
  mounted: ReadonlySet<string>;
  /** The node that somebody writes in is drawn whole wherever it is. */
  written: string | undefined;
}

/** One step towards what should be drawn whole; the very same set when nothing is left to do. */
function nextMounted({ scene, edges, visible, mounted, written }: Mounting): ReadonlySet<string> {
  const isNear = [...mounted].some((id) => id !== written);
  const wanted = new Set(wantedNodes({ scene, edges, visible }, isNear ? MOST_KEPT : MOST_MOUNTED));
  if (written && scene.byId.has(written)) wanted.add(written);
  const staying = [...mounted].filter((id) => wanted.has(id));
  const missing = [...wanted].filter((id) => !mounted.has(id)).slice(0, MOUNTED_A_FRAME);
  if (!missing.length && staying.length === mounted.size) return mounted;
  return new Set([...staying, ...missing]);
}

/** What is visible comes first, with the far ends of its edges, then what lies ahead. */
function wantedNodes({ scene, edges, visible }: Pick<Mounting, 'scene' | 'edges' | 'visible'>, most: number) {
  const ahead = grown(visible, visible.width * AHEAD, visible.height * AHEAD);
  const near: SceneItem[] = [];
  const around: SceneItem[] = [];
  for (const item of scene.items) {
    if (overlaps(item, visible)) near.push(item);
    else if (overlaps(item, ahead)) around.push(item);
    if (near.length > most) return [];
  }
  const joined = edges.flatMap(({ source, target }) => {
    const ends = [source, target].flatMap((id) => scene.byId.get(id) ?? []);
    const area = unionOf(ends);
    return area && overlaps(area, visible) ? ends : [];
  });
  const wanted = new Set([...near, ...joined, ...around].map(({ id }) => id));
  return [...wanted].slice(0, most);
}
