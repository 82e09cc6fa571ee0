/**
 * Where results go that are not new nodes on a board: into a layer, into a document, or nowhere but the page of their
 * tool. The run is saved on this computer before its job is submitted, so that its result still finds its place after a
 * crash. See `elsewhere.ts` for what happens to it.
 */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { PlainRecord } from '../../../shared/board/model.ts';
import type { RendererJob } from '../../../shared/channels/job.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';
import type { Generation } from './waitingNode.ts';

/** A new node on a board, with a placeholder until the result is there. `placeBeside` and `placeInView` make them. */
export interface NodeDestination {
  kind: 'node';
  board: OpenBoard;
  /** Relative to the frame, if the result will lie in one. */
  rect: Rect;
  parentId?: string;
}

/** Only the history and the page that started the run. */
export interface WindowDestination {
  kind: 'window';
}

/** A place that a feature has registered with `registerDestination`. */
export interface FeatureDestination {
  kind: 'feature';
  /** The name of the `ResultDestination`. */
  name: string;
  /** Which layer or document. Saved with the run, so it must be plain data. */
  target: PlainRecord;
  /** The board that it belongs to. */
  boardId: string | null;
}

export type RunDestination = NodeDestination | WindowDestination | FeatureDestination;

export interface FinishedRun {
  job: RendererJob;
  generation: Generation;
  target: PlainRecord;
}

export interface ResultDestination {
  /** Saved with runs, so it must never change. */
  name: string;
  /**
   * Puts the result in its place and resolves once it is saved there. Called again after a crash, so it must first look
   * whether the result (`job.id`) is there already. Resolves with "gone" if the target was deleted; the result then stays
   * in the history. If it rejects, it is called again later.
   */
  place(run: FinishedRun): Promise<'placed' | 'gone'>;
  /** The job failed or was cancelled. */
  fail?(run: FinishedRun): Promise<void>;
}

const destinations = new Map<string, ResultDestination>();
const listeners = new Set<() => void>();

/** Call it when the program starts. The heavy parts of `place` can be loaded when they are needed. */
export function registerDestination(destination: ResultDestination): void {
  destinations.set(destination.name, destination);
  for (const listener of [...listeners]) listener();
}

export function destinationOf(name: string): ResultDestination | null {
  return destinations.get(name) ?? null;
}

export function onDestination(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
