/** The content of one canvas as plain data, and the one way in which it changes. */

export type PlainValue = null | boolean | number | string | PlainValue[] | { [key: string]: PlainValue };
export type PlainRecord = { [key: string]: PlainValue };

// Types, not interfaces: only a type is plain data to the compiler.
export type Point = { x: number; y: number };
export type Size = { width: number; height: number };

/** A node as it is stored: no selection, no measurements, no functions. */
export interface BoardNode {
  id: string;
  type: string;
  /** Relative to the parent node when there is one. */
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
  /** Their order is the order of drawing; surviving nodes never change it, layers live in the node's data. */
  nodes: readonly BoardNode[];
  edges: readonly BoardEdge[];
  flowStrokes: readonly FlowStroke[];
  drawStrokesMap: PlainRecord;
  globalReferences: readonly PlainValue[];
  objectAnalysis: PlainRecord;
  planning: PlainRecord;
}

/**
 * Sets only the fields it names. Fields that hold plain records of their own (`position`, `style`, `data`) are set
 * key by key, so that two people who change different keys of one node keep both changes.
 */
export interface RecordPatch {
  id: string;
  set?: PlainRecord;
  /** Fields, or single keys of the nested ones: "data.label". */
  remove?: readonly string[];
}

export type BoardCommand = { commandId: string } & (
  | { type: 'nodes.add'; nodes: readonly BoardNode[] }
  | { type: 'nodes.patch'; patches: readonly RecordPatch[] }
  /** Takes the nodes' edges with them; children of a removed frame stay where they are on the board. */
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
  boardId: string;
  /** Who asked; the commit refuses an envelope of an account that is no longer signed in. */
  accountUserId: string | null;
  /** Applied as a whole or not at all, as one step of undo. */
  commands: readonly BoardCommand[];
  /** `merge` joins the step before it when that one has the same key (typing, dragging with arrow keys). */
  undo?: { merge?: string } | 'none';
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

/** Says when the change can no longer be lost: on this computer, then on the server. */
export interface CommitReceipt {
  savedLocally: Promise<void>;
  /** The revision or the accepted sequence that holds the change. */
  savedRemotely: Promise<{ revision: number | null; acceptedSequence: number | null }>;
}

export type CommitResult =
  | {
      ok: true;
      changed: boolean;
      commandIds: readonly string[];
      receipt: CommitReceipt;
      /** After undo and redo: what was left alone because somebody else changed it since. */
      skipped?: readonly (readonly string[])[];
    }
  | { ok: false; reason: CommitRefusal; commandId?: string };

/** What stands behind an open canvas: the private row or the shared document. Both take the same envelopes. */
export interface BoardBackEnd {
  readonly content: BoardContent;
  readonly canUndo: boolean;
  readonly canRedo: boolean;
  commit(envelope: BoardEnvelope): CommitResult;
  /** Null when there is nothing to take back. */
  undo(): CommitResult | null;
  redo(): CommitResult | null;
  /** Called after every change, with the ids that changed; local ones are those of this window. */
  subscribe(listener: (change: { content: BoardContent; local: boolean }) => void): () => void;
  dispose(): void;
}
