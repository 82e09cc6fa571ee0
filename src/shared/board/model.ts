/** The content of a board as plain data, and the commands that change it. */

import type { ProjectId } from '../ids.ts';
import type { BoardHistory, EntryFilter } from './editing/history.ts';

export type PlainValue = null | boolean | number | string | PlainValue[] | { [key: string]: PlainValue };
export type PlainRecord = { [key: string]: PlainValue };

// These are types rather than interfaces, because TypeScript doesn't accept interfaces as plain data.
export type Point = { x: number; y: number };
export type Size = { width: number; height: number };

/** A node as it is stored, without selection, measurements or functions. */
export interface BoardNode {
  id: string;
  type: string;
  /** Relative to the parent node, if there is one. */
  position: Point;
  style?: PlainRecord;
  data: PlainRecord;
  parentId?: string;
  [field: string]: PlainValue | undefined;
}

export interface BoardEdge {
  id: string;
  source: string;
  target: string;
  sourceHandle?: string | null;
  targetHandle?: string | null;
  type?: string;
  data?: PlainRecord;
  [field: string]: PlainValue | undefined;
}

export interface FlowStroke {
  id: string;
  [field: string]: PlainValue | undefined;
}

export interface BoardContent {
  /** The order in which nodes are drawn. Existing nodes never change it; layers are stored in the node's data. */
  nodes: readonly BoardNode[];
  edges: readonly BoardEdge[];
  flowStrokes: readonly FlowStroke[];
  drawStrokesMap: PlainRecord;
  globalReferences: readonly PlainValue[];
  objectAnalysis: PlainRecord;
  planning: PlainRecord;
}

/**
 * Sets only the given fields. Nested fields (`position`, `style`, `data`) are set key by key, so that two people can
 * change different keys of one node without losing changes.
 */
export interface RecordPatch {
  id: string;
  set?: PlainRecord;
  /** Fields to remove, or single keys of nested fields, such as "data.label". */
  remove?: readonly string[];
}

export type BoardCommand = { commandId: string } & (
  | { type: 'nodes.add'; nodes: readonly BoardNode[] }
  | { type: 'nodes.patch'; patches: readonly RecordPatch[] }
  /** Also removes the edges of the nodes. Nodes in a removed frame stay in place on the board. */
  | { type: 'nodes.remove'; ids: readonly string[] }
  | { type: 'edges.add'; edges: readonly BoardEdge[] }
  | { type: 'edges.patch'; patches: readonly RecordPatch[] }
  | { type: 'edges.remove'; ids: readonly string[] }
  | { type: 'strokes.add'; strokes: readonly FlowStroke[] }
  | { type: 'strokes.patch'; patches: readonly RecordPatch[] }
  | { type: 'strokes.remove'; ids: readonly string[] }
  | { type: 'planning.set'; planning: PlainRecord }
  | { type: 'shared.set'; field: 'drawStrokesMap' | 'objectAnalysis'; value: PlainRecord }
  | { type: 'shared.set'; field: 'globalReferences'; value: readonly PlainValue[] }
);

export interface BoardEnvelope {
  boardId: ProjectId;
  /** The user who made the change. It is rejected if that user is no longer signed in. */
  accountUserId: string | null;
  /** Applied completely or not at all, and undone as one step. */
  commands: readonly BoardCommand[];
  /**
   * A change with a `merge` key is joined with the previous undo step if that has the same key, for example while
   * typing. The program's own changes have no undo step ("none"), or they belong to the step that added the records
   * ("with-addition"), for example when the preview of a new link is loaded. With `keepsRedo`, the user can still redo
   * earlier steps, and the change joins any earlier step with the same key. Use it for results that arrive at any time.
   */
  undo?: { merge?: string; keepsRedo?: boolean } | 'none' | 'with-addition';
}

export type CommitRefusal =
  | 'board-mutation-invalid'
  | 'board-mutation-account-changed'
  | 'board-mutation-board-changed'
  | 'board-body-not-loaded'
  | 'board_read_only'
  | 'record-exists'
  | 'record-missing'
  | 'edge-orphan'
  | 'unsupported-node-reorder'
  | 'unsupported-edge-reorder'
  | 'unsupported-stroke-reorder'
  | 'collaboration-envelope-commit-failed';

/** Resolves when the change is safe, first on this computer and then on the server. */
export interface CommitReceipt {
  savedLocally: Promise<void>;
  /** The revision or the accepted sequence number that contains the change. */
  savedRemotely: Promise<{ revision: number | null; acceptedSequence: number | null }>;
}

export type CommitResult =
  | {
      ok: true;
      changed: boolean;
      commandIds: readonly string[];
      receipt: CommitReceipt;
      /** After undo and redo: what wasn't restored because somebody else had changed it. */
      skipped?: readonly (readonly string[])[];
    }
  | { ok: false; reason: CommitRefusal; commandId?: string };

/** Where an open board is stored: in a private row or a shared document. Both accept the same envelopes. */
export interface BoardBackEnd {
  readonly content: BoardContent;
  /** The undo steps of this window. */
  readonly history: BoardHistory;
  commit(envelope: BoardEnvelope): CommitResult;
  /** Returns null if there is nothing to undo. */
  undo(isMeant?: EntryFilter): CommitResult | null;
  redo(isMeant?: EntryFilter): CommitResult | null;
  /** Calls the listener after every change. `local` is true for changes of this window. */
  subscribe(listener: (change: { content: BoardContent; local: boolean }) => void): () => void;
  dispose(): void;
}
