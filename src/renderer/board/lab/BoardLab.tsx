import { useEffect, useState } from 'react';
import { createMemoryAssets, type MemoryAssets } from '../assets/memoryAssets.ts';
import { type BoardCanvasCore, createCanvas } from '../canvas/canvas.ts';
import { coreFeature } from '../coreFeature.ts';
import { BoardScreen } from '../screen/BoardScreen.tsx';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import styles from './BoardLab.module.css';
import { largeBoard, largeBoardPictures } from './largeBoard.ts';
import { sampleBoard, samplePictures } from './sampleBoard.ts';

const BOARD_ID = 'board_lab';

interface LabBoard {
  fill: (assets: MemoryAssets) => Promise<void>;
  body: () => unknown;
}

const SAMPLE: LabBoard = { fill: samplePictures, body: sampleBoard };
/** Selected with `&board=large` in the URL. */
const BOARDS: Readonly<Record<string, LabBoard>> = {
  large: { fill: largeBoardPictures, body: () => ({ nodes: largeBoard() }) },
  empty: { fill: async () => {}, body: () => ({}) },
};

/** Shows the canvas with an in-memory board during development. Available only on the development server. */
export function BoardLab() {
  const [canvas, setCanvas] = useState<BoardCanvasCore | null>(null);
  useEffect(() => {
    const open = async () => {
      const assets = createMemoryAssets();
      const { fill, body } = BOARDS[new URLSearchParams(location.search).get('board') ?? ''] ?? SAMPLE;
      await fill(assets);
      const backEnd = createMemoryBackEnd({ boardId: BOARD_ID, body: body() });
      const next = createCanvas({
        board: createOpenBoard({ boardId: BOARD_ID, backEnd }),
        assets,
        features: [coreFeature],
      });
      setCanvas(next);
      Object.assign(globalThis, { boardLab: next });
    };
    void open();
  }, []);
  return <div className={styles.lab}>{canvas && <BoardScreen canvas={canvas} />}</div>;
}
