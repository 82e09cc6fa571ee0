import { useEffect, useState } from 'react';
import { fitBoard } from '../actions/viewActions.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { type BoardCanvasCore, createCanvas } from '../canvas/canvas.ts';
import { BoardScreen } from '../screen/BoardScreen.tsx';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import styles from './BoardLab.module.css';
import { sampleBoard, samplePictures } from './sampleBoard.ts';

const BOARD_ID = 'board_lab';

/** The canvas by itself, with a board in memory, to look at while working on it. Only the development server shows it. */
export function BoardLab() {
  const [canvas, setCanvas] = useState<BoardCanvasCore | null>(null);
  useEffect(() => {
    const open = async () => {
      const assets = createMemoryAssets();
      await samplePictures(assets);
      const isEmpty = new URLSearchParams(location.search).has('empty');
      const backEnd = createMemoryBackEnd({ boardId: BOARD_ID, body: isEmpty ? {} : sampleBoard() });
      const next = createCanvas({ board: createOpenBoard({ boardId: BOARD_ID, backEnd }), assets });
      setCanvas(next);
      Object.assign(globalThis, { boardLab: next });
    };
    void open();
  }, []);
  useEffect(() => {
    if (canvas) requestAnimationFrame(() => fitBoard(canvas, { padding: 0.08 }));
  }, [canvas]);
  return <div className={styles.lab}>{canvas && <BoardScreen canvas={canvas} />}</div>;
}
