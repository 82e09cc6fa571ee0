/**
 * Two people on a shared board drag nodes, undo, change the layers of an image and the schedule, reload their windows and
 * lose requests or the connection, in a random order. In the end, while both mice rest, both screens and the server must
 * be equal.
 */
import { setTimeout as wait } from 'node:timers/promises';
import type { CloudControl } from '../../cloud/contract.ts';
import { createMemoryAssets } from '../../src/renderer/board/assets/memoryAssets.ts';
import { createCanvas } from '../../src/renderer/board/canvas/canvas.ts';
import { createScene, type Scene } from '../../src/renderer/board/canvas/scene.ts';
import type { Gesture } from '../../src/renderer/board/gestures/gesture.ts';
import { beginMove } from '../../src/renderer/board/gestures/moveGesture.ts';
import { addNode } from '../../src/renderer/board/gestures/placeGesture.ts';
import { createOwnPresence } from '../../src/renderer/board/people/people.ts';
import { createOpenBoard } from '../../src/renderer/board/store/openBoard.ts';
import { createTestDisk } from '../../src/renderer/project/live/testDisk.ts';
import { isSameValue } from '../../src/shared/board/content/plainValues.ts';
import type { BoardNode, Point } from '../../src/shared/board/model.ts';
import { isLayerImageOutdated, type Layer, layerImageOf, layersOf } from '../../src/shared/layers/layerStack.ts';
import { imageOf, layer, PHOTO, stack } from '../../src/shared/layers/testLayers.ts';
import {
  type BoardPlanning,
  changeStoredPlanning,
  normalizeBoardPlanning,
} from '../../src/shared/pages/planning/boardPlanning.ts';
import { normalizePlanningTask, type PlanningTask } from '../../src/shared/pages/planning/planningTask.ts';
import { type openLiveBoard, openLiveWindow } from './liveBoard.ts';
import { pickFrom, seededRandom } from './seededRandom.ts';
import { planFault } from './soak/plan.ts';

type Program = Awaited<ReturnType<typeof openLiveBoard>>;
type Screen = Awaited<ReturnType<typeof openScreen>>;
/**
 * `step` is unique within a run, so actions use it to build ids that can't collide between the two
 * screens.
 */
type Action = (screen: Screen, random: () => number, step: number) => unknown;

export interface SharedBoardRun {
  cloud: CloudControl;
  programs: readonly [Program, Program];
  /**
   * The same seed repeats the random numbers, but not the timing of the requests.
   */
  seed: string;
  steps: number;
}

/** Positions are multiples of this, so that nodes often return to an earlier place. */
const GRID = 50;
/** With the control key, nodes don't snap to each other. */
const KEYS = { shiftKey: false, altKey: false, ctrlKey: true, metaKey: false };
/**
 * Upper limit of the random pauses between steps and between mouse moves, which let changes of the
 * other screen arrive in the middle of an action.
 */
const LONGEST_PAUSE_MS = 150;
/** Equality takes a moment, and on a busy computer much longer. */
const SETTLING_MS = 240_000;
const POLL_MS = 100;
/** The number of steps that the error of a failed run shows. */
const STEPS_SHOWN = 30;

const PHOTO_ID = 'photo';

/** The board must contain these nodes at the beginning. */
export const RUN_NODES: readonly BoardNode[] = [
  ...['sofa', 'lamp', 'rug'].map((id, index) => ({
    id,
    type: 'stickerNode',
    position: { x: index * 4 * GRID, y: 0 },
    data: {},
  })),
  { id: 'frame', type: 'frameNode', position: { x: 0, y: 400 }, style: { width: 600, height: 400 }, data: {} },
  {
    id: PHOTO_ID,
    type: 'referenceNode',
    position: { x: 0, y: 1_000 },
    data: { assetId: PHOTO, layerStack: stack([layer('first')]) },
  },
];

/**
 * Each name has the same chance to be picked. The final phase of the run also calls `drag and
 * undo` by its name.
 */
const ACTIONS: Readonly<Record<string, Action>> = {
  async drag(screen, random) {
    await screen.drag(random);
    screen.release();
  },
  /** Keeps the mouse button pressed during the next steps. */
  hold: (screen, random) => screen.drag(random),
  // Does nothing if no button is held.
  release: (screen) => screen.release(),
  async 'drag and undo'(screen, random) {
    await screen.drag(random);
    screen.release();
    screen.canvas.board.undo();
  },
  undo: ({ canvas }) => canvas.board.undo(),
  redo: ({ canvas }) => canvas.board.redo(),
  frame({ canvas }, random, step) {
    // Gives 0 to 550 in steps of 50: a random number of 0.5 becomes 6, and so 300.
    const place = () => Math.floor(random() * 12) * GRID;
    const style = { width: 6 * GRID, height: 6 * GRID };
    addNode(canvas, { id: `frame-${step}`, type: 'frameNode', position: { x: place(), y: place() }, style, data: {} });
  },
  'fade a layer': ({ changeLayers }, random) =>
    changeLayers((layers) => {
      const index = Math.floor(random() * layers.length);
      return layers.map((layer, at) => (at === index ? { ...layer, opacity: random() } : layer));
    }),
  'add a layer': ({ changeLayers }, _random, step) =>
    changeLayers((layers) => (layers.length < 15 ? [...layers, layer(String(step))] : layers)),
  'plan a task': ({ changeTasks }, _random, step) =>
    changeTasks((tasks) => [...tasks, normalizePlanningTask({ id: `task-${step}`, text: 'New' })]),
  'rename a task': ({ changeTasks }, random, step) =>
    changeTasks((tasks) => {
      // Without tasks the index is 0 and the list stays empty, so this is harmless before the
      // first task is planned.
      const index = Math.floor(random() * tasks.length);
      return tasks.map((task, at) => (at === index ? { ...task, text: `Renamed in ${step}` } : task));
    }),
  'move a task': ({ changeTasks }, random, step) =>
    changeTasks((tasks) => {
      const index = Math.floor(random() * tasks.length);
      // Stays between 0 and 99: step 250 sets 50.
      return tasks.map((task, at) => (at === index ? { ...task, progress: step % 100 } : task));
    }),
  analyze({ canvas }, _random, step) {
    // The edit replaces the whole field, so the entries known to this screen are copied into the
    // new value.
    const value = { ...canvas.content().objectAnalysis, [imageOf(String(step))]: { items: [] } };
    canvas.edit([{ type: 'shared.set', field: 'objectAnalysis', value }], 'none');
  },
};

/**
 * Throws if the screens or the server differ in the end, or if a task of the schedule is missing. Otherwise, returns the
 * number of requests that failed.
 */
export async function runOnSharedBoard({ cloud, programs, seed, steps }: SharedBoardRun): Promise<number> {
  const random = seededRandom(seed);
  // The disks outlive the windows: after a reload, the new window gets the disk of the closed one.
  const disks = programs.map(() => createTestDisk());
  // Increased before each use: the first windows get 2 and 3, and every reload takes the next
  // number, so no two windows of a run share one.
  let lastWindowId = 1;
  const open = (index: number) => {
    lastWindowId += 1;
    return openScreen(programs[index] as Program, lastWindowId, disks[index] ?? createTestDisk());
  };
  const screens = await Promise.all([open(0), open(1)]);
  // Tasks that must still exist in the end. Without this list, a task that was lost on both
  // screens and on the server would go unnoticed.
  const planned: string[] = [];
  const names = Object.keys(ACTIONS) as [string, ...string[]];
  const history: string[] = [];
  let isOnline = true;
  let failedRequests = 0;
  for (let step = 1; step <= steps; step += 1) {
    const index = random() < 0.5 ? 0 : 1;
    // One number decides the kind of step: below 0.05 the connection changes, above 0.75 up to
    // 0.95 requests fail, above that the window reloads, and the remaining 70 percent are actions.
    // For example, 0.8 gives a fault and 0.5 an action.
    const chance = random();
    const isOutage = chance < 0.05;
    const isFault = chance > 0.75 && chance <= 0.95;
    const isReload = chance > 0.95;
    const name = isOutage ? 'connection' : isFault ? 'failing requests' : isReload ? 'reload' : pickFrom(names, random);
    history.push(`${step}: ${index ? 'Jun' : 'Mina'}, ${name}`);
    if (isOutage) {
      // The cut lasts until a later step of the same kind. That step clears all faults, including
      // those planned for single requests.
      if (isOnline) await cloud.fault({ path: '/api/collaboration', effect: 'cut' });
      else failedRequests += await cloud.clearFaults();
      isOnline = !isOnline;
    } else if (isFault) {
      // The fault is set in the cloud, not in a window, so it isn't tied to the screen that was
      // picked for this step.
      await cloud.fault(planFault(random));
    } else if (isReload) {
      // The old window is fully closed before the new one opens on the same disk. A held drag is
      // dropped without being released, as when a real window reloads.
      await screens[index].close();
      screens[index] = await open(index);
    } else await ACTIONS[name]?.(screens[index], random, step);
    if (name === 'plan a task') planned.push(`task-${step}`);
    await wait(random() * LONGEST_PAUSE_MS);
  }
  // Ends an outage that is still going on. Otherwise the screens could never become equal to the
  // server.
  failedRequests += await cloud.clearFaults();
  for (const screen of screens) {
    // Ends a held drag first, because the next drag would otherwise continue it instead of
    // starting a new one.
    screen.release();
    // The mouse rests after this.
    await ACTIONS['drag and undo']?.(screen, random, steps);
  }
  try {
    await expectEqual(cloud, screens, planned);
    return failedRequests;
  } catch (error) {
    // Only the latest steps are listed. The full difference is in the cause.
    throw new Error(`After these steps: ${history.slice(-STEPS_SHOWN).join('; ')}`, { cause: error });
  } finally {
    await Promise.all(screens.map((screen) => screen.close()));
  }
}

/** A window without a browser: the canvas, the presence and the connection are those of the program. */
async function openScreen(program: Program, windowId: number, disk: ReturnType<typeof createTestDisk>) {
  const { controller, backEnd } = await openLiveWindow(program, windowId, disk);
  const presence = createOwnPresence({ show: controller.showPresence });
  const board = createOpenBoard({ boardId: program.identity.boardId, backEnd });
  const canvas = createCanvas({
    board,
    assets: createMemoryAssets(),
    features: [],
    publishDrag: presence.drag,
  });
  const showParticipants = () => canvas.setParticipants(controller.state.getState().participants);
  const stop = controller.state.subscribe(showParticipants);
  // Shows the participants who are known already, without waiting for the next change of the
  // state.
  showParticipants();
  // Null while the mouse button is up. Between `hold` and `release` it stays set over several
  // steps.
  let gesture: Gesture | null = null;
  // The distance from the start of the drag, not from the last move.
  let travel = { x: 0, y: 0 };

  function storeLayers(change: (layers: readonly Layer[]) => readonly Layer[], undo?: 'none'): void {
    const photo = canvas.content().nodes.find(({ id }) => id === PHOTO_ID);
    const known = photo && layersOf(photo);
    // The photo is there from the start and no action deletes it, so a missing stack means that
    // content was lost.
    if (!known) throw new Error('The layers have disappeared.');
    const next = stack(change(known.layers));
    // The id of the image follows from the fingerprint of the layers, so equal layers lead to the
    // same id on both screens and no image has to be drawn. The first call of `layerImageOf`
    // serves only to get this fingerprint.
    const assetId = imageOf(layerImageOf(next, '').fingerprint);
    const layerStack = { ...next, view: { ...next.view, assetId } };
    // The same id must stand in the node, in the view of the stack and in the layer image, so all
    // three are written in one edit.
    const data = { assetId, layerStack, layerImage: layerImageOf(next, assetId) };
    canvas.edit([{ type: 'nodes.patch', patches: [{ id: PHOTO_ID, set: { data } }] }], undo);
  }

  const screen = {
    canvas,
    controller,
    async drag(random: () => number): Promise<void> {
      // A drag that is still held goes on with the same node and from the same start.
      if (!gesture) {
        const ids = canvas.content().nodes.map(({ id }) => id) as [string, ...string[]];
        canvas.select({ nodes: [pickFrom(ids, random)] });
        gesture = beginMove(canvas, { x: 0, y: 0 });
        travel = { x: 0, y: 0 };
      }
      // Gives -100 to 100 in steps of 50: a random number of 0.9 becomes 4, then 2, and so 100.
      const offset = () => (Math.floor(random() * 5) - 2) * GRID;
      for (let move = 0; move < 3; move += 1) {
        // The offsets add up: 50, -100 and 50 lead to 50, -50 and 0, which is the starting place
        // again.
        travel = { x: travel.x + offset(), y: travel.y + offset() };
        gesture?.move(travel, KEYS);
        await wait(random() * LONGEST_PAUSE_MS);
      }
    },
    release(): void {
      gesture?.end(KEYS);
      gesture = null;
    },
    changeLayers: storeLayers,
    /** These can't be undone, so that no task may be missing in the end. */
    changeTasks(change: (tasks: readonly PlanningTask[]) => readonly PlanningTask[]): void {
      // The other parts of the planning stay as they are.
      const update = (planning: BoardPlanning) => ({ ...planning, ganttTasks: change(planning.ganttTasks) });
      const planning = changeStoredPlanning(canvas.content().planning, update);
      canvas.edit([{ type: 'planning.set', planning }], 'none');
    },
    /** Does what the program does after a merge. */
    updateImage(): void {
      const photo = canvas.content().nodes.find(({ id }) => id === PHOTO_ID);
      // Stores the unchanged layers again, which renews the image that belongs to them. This is no
      // action of the user, so undo must not reach it.
      if (photo && isLayerImageOutdated(photo)) storeLayers((layers) => layers, 'none');
    },
    async close(): Promise<void> {
      // The subscription ends first, so that no late change of the participants reaches a canvas
      // that is already disposed.
      stop();
      canvas.dispose();
      await controller.dispose();
    },
  };
  return screen;
}

/**
 * Compares again and again until everything agrees or the time is up. A difference in one round is
 * normal, because changes may still be on their way.
 */
async function expectEqual(
  cloud: CloudControl,
  screens: readonly [Screen, Screen],
  planned: readonly string[],
): Promise<void> {
  const [{ canvas }] = screens;
  const readServer = async () => {
    // The column aliases are the field names of the content, so the row can be compared directly.
    // If there is no row, the comparison can't succeed.
    const [row] = await cloud.sql(
      `select nodes_json as nodes, object_analysis_json as "objectAnalysis", planning_json as planning
       from board_canvases c join boards b on b.id = c.board_id where c.board_id = $1`,
      [canvas.board.boardId],
    );
    return row;
  };
  const end = Date.now() + SETTLING_MS;
  for (;;) {
    // Only one screen renews the image. The other one has to receive it through the server, like
    // any other change.
    screens[0].updateImage();
    const contents = screens.map((screen) => {
      const { nodes, objectAnalysis, planning } = screen.canvas.content();
      return { nodes, objectAnalysis, planning };
    });
    // What is shown can differ from the content because of unfinished drags.
    const shown = screens.map((screen) => placesIn(screen.canvas.state.getState().scene));
    // Built from the content alone, without gestures. A drag that was never finished would show as
    // a difference between this and `shown`.
    const expected = placesIn(createScene(canvas.content().nodes));
    const server = await readServer();
    const isSaved = screens.every(({ controller }) => !controller.state.getState().isUnsaved);
    // The content of the first screen is the measure for what both screens show, and the server's
    // row is the measure for both contents.
    const isEqual = isSameValue(shown, [expected, expected]) && isSameValue(contents, [server, server]);
    const tasks = normalizeBoardPlanning(canvas.content().planning).ganttTasks.map(({ id }) => id);
    const lost = planned.filter((id) => !tasks.includes(id));
    if (isSaved && isEqual && lost.length === 0) return;
    // Checked after the comparison, so a round that succeeds late still counts.
    if (Date.now() > end) {
      throw new Error(
        `The screens and the server differ: ${JSON.stringify({ isSaved, lost, shown, contents, server }, null, 2)}`,
      );
    }
    await wait(POLL_MS);
  }
}

/**
 * Reduces a scene to the position of each item by its id. Sizes and other properties are left to
 * the comparison of the contents.
 */
function placesIn({ items }: Scene): Record<string, Point> {
  return Object.fromEntries(items.map(({ id, x, y }) => [id, { x, y }]));
}
