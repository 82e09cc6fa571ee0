/** Stores which image is being cropped. */
import { createStore } from 'zustand/vanilla';
import type { BoardCanvasCore } from '../../canvas/canvas.ts';

export const cropRequest = createStore<{ cropRequested: { canvas: BoardCanvasCore; nodeId: string } | null }>(() => ({
  cropRequested: null,
}));

export const requestCrop = (canvas: BoardCanvasCore, nodeId: string) =>
  cropRequest.setState({ cropRequested: { canvas, nodeId } });
export const closeCrop = () => cropRequest.setState({ cropRequested: null });
