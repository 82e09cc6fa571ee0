/**
 * Shows the board on the program's canvas. `?show=bare` shows the same nodes as empty boxes of the library,
 * `?pictures=none` shows the board without its images.
 */
import { ReactFlow } from '@xyflow/react';
import '@xyflow/react/dist/base.css';
import { createRoot } from 'react-dom/client';
import { createMemoryAssets } from '../../../src/renderer/board/assets/memoryAssets.ts';
import { createCanvas } from '../../../src/renderer/board/canvas/canvas.ts';
import { MAX_ZOOM, MIN_ZOOM } from '../../../src/renderer/board/canvas/viewportControl.ts';
import { coreFeature } from '../../../src/renderer/board/coreFeature.ts';
import { largeBoard, largeBoardPictures } from '../../../src/renderer/board/lab/largeBoard.ts';
import { BoardScreen } from '../../../src/renderer/board/screen/BoardScreen.tsx';
import { createMemoryBackEnd } from '../../../src/renderer/board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../../src/renderer/board/store/openBoard.ts';
import { startTexts } from '../../../src/renderer/locales/index.ts';
import { languageSetting } from '../../../src/renderer/platform/language.ts';
import { UiProvider } from '../../../src/renderer/ui/UiProvider.tsx';

/**
 * As the flow library defines it, `x` and `y` are offsets in screen pixels, added after scaling: a
 * node at 1000 with zoom 0.5 and `x` 200 appears at 700.
 */
interface Viewport {
  x: number;
  y: number;
  zoom: number;
}

declare global {
  // `selectAll` is optional because only the real board sets it; the page with the empty boxes has
  // no such function.
  interface Window {
    /** Moves the viewport, as a user would. */
    boardBench: { setViewport(viewport: Viewport): void; selectAll?(): void };
  }
}

const wish = new URLSearchParams(location.search);
const nodes = largeBoard();
const root = createRoot(document.getElementById('root') as HTMLElement);

if (wish.get('show') === 'bare') {
  // Position and size are kept, but type and data are dropped, so the library draws its default
  // node. `Number` needs a number or a purely numeric string: a missing width or one like `200px`
  // would become NaN.
  const boxes = nodes.map(({ id, position, style }) => ({
    id,
    position,
    data: {},
    style: { ...style, background: '#444' },
    width: Number(style?.width),
    height: Number(style?.height),
  }));
  root.render(
    <ReactFlow
      defaultNodes={boxes}
      minZoom={MIN_ZOOM}
      maxZoom={MAX_ZOOM}
      onInit={(flow) => {
        // The global appears only once the flow can take a viewport. `measureBoard` waits for it
        // before it moves anything, so setting it earlier would lose the first movements.
        window.boardBench = { setViewport: (viewport) => void flow.setViewport(viewport) };
      }}
    />,
  );
} else {
  const assets = createMemoryAssets();
  // Texts and pictures are loaded before the first render, so that loading doesn't fall into the
  // measured frames. With `pictures=none` the second entry is just `false`, which `Promise.all`
  // passes through.
  await Promise.all([startTexts(languageSetting), wish.get('pictures') !== 'none' && largeBoardPictures(assets)]);
  // The board id must be the same here and in `createOpenBoard` below, which looks for the board
  // in this back end.
  const backEnd = createMemoryBackEnd({ boardId: 'board_bench', body: { nodes } });
  const canvas = createCanvas({
    board: createOpenBoard({ boardId: 'board_bench', backEnd }),
    assets,
    features: [coreFeature],
  });
  root.render(
    <UiProvider>
      <BoardScreen canvas={canvas} />
    </UiProvider>,
  );
  // `render` only schedules the work, so the board may not be painted yet at this point. `travel`
  // therefore waits 1.5 seconds after its first viewport before it takes times.
  window.boardBench = {
    setViewport: (viewport) => canvas.viewport.set(viewport),
    selectAll: () => canvas.select({ nodes: nodes.map(({ id }) => id) }),
  };
}
