/**
 * The extension point of the board. The canvas imports no feature: `app` lists them, `createCanvas` takes the list, and
 * canvas code reads them from `canvas.features`.
 */

import type { ComponentType } from 'react';
import type { BoardNode, Point } from '../../shared/board/model.ts';
import type { ProjectId } from '../../shared/ids.ts';
import type { TextNamespace } from '../locales/index.ts';
import type { BoardAction } from './actions/boardAction.ts';
import type { BoardCanvasCore } from './canvas/canvas.ts';
import type { SceneItem } from './canvas/scene.ts';
import type { BoardClip } from './clipboard/boardClip.ts';
import { cardView } from './nodes/card/CardNode.tsx';
import type { NodeView } from './nodes/nodeView.ts';
import type { BoardTool } from './tools/boardTool.ts';

export interface SettingsProps {
  items: readonly SceneItem[];
}

/** A node before it was cut, and after it was pasted. */
export interface MovedNode {
  before: BoardNode;
  after: BoardNode;
}

export interface CardOptions {
  /** The key of the undo step that the files share. */
  merge?: string | undefined;
}

export interface FileCards {
  accepts: (file: File) => boolean;
  add: (canvas: BoardCanvasCore, files: readonly File[], at: Point, options?: CardOptions) => void;
}

export interface BoardFeature {
  id: string;
  /** The text namespaces of its labels, besides "canvas". They are loaded before the board is shown. */
  texts?: readonly TextNamespace[];
  /** The view of each node kind, by the `type` of the node. */
  nodeViews?: Readonly<Record<string, NodeView>>;
  /** Returns a view that replaces the usual one for a single node, for example while its image is being generated. */
  viewOf?: (node: BoardNode) => NodeView | null;
  /** Tools of the rail, in groups that share an entry (`tools/toolGroups.ts`). Their shortcuts work on the board. */
  tools?: readonly BoardTool[];
  /**
   * Commands of the menus, the keyboard and the selection toolbar. AI tools for selected nodes belong to the group
   * "ai", and ask for their settings with `askForSettings`.
   */
  actions?: readonly BoardAction[];
  /** Calls the listener if actions may have appeared or disappeared, although the board hasn't changed. */
  followActions?: (listener: () => void) => () => void;
  /** Settings in the toolbar, shown while only nodes of this kind are selected. */
  settings?: Readonly<Record<string, ComponentType<SettingsProps>>>;
  /** Asks the user what to do with dropped or chosen files. Returns the others, which the board then adds. */
  takeFiles?: (canvas: BoardCanvasCore, files: readonly File[], at: Point) => readonly File[];
  /** The files that this feature adds as cards. */
  fileCards?: FileCards;
  /** Returns the part of the copied items that this user may paste. */
  limitPaste?: (canvas: BoardCanvasCore, clip: BoardClip) => BoardClip;
  /** Copies the documents of nodes from another project, before they are pasted. If it rejects, they are not pasted. */
  copyDocuments?: (boardId: ProjectId, nodes: readonly BoardNode[]) => Promise<void>;
  /** Called if documents were not copied, because newer edits of them or of linked files exist only on this computer. */
  offerUnsentEdits?: () => void;
  /**
   * Called when nodes are pasted in another project. Copies what belongs to them and has no card. Reports failures itself,
   * because images can also be pasted offline.
   */
  copyAttached?: (nodes: readonly MovedNode[], projects: { from: ProjectId; to: ProjectId }) => Promise<void>;
  /** Rendered over the board, inside the canvas context. It may also render nothing and only run effects. */
  Overlay?: ComponentType;
  /** Rendered beside the board while `sidePanel.ts` selects it. */
  SidePanel?: ComponentType<{ canvas: BoardCanvasCore }>;
}

export function combineFeatures(features: readonly BoardFeature[]) {
  const tools = features.flatMap((feature) => feature.tools ?? []);
  const actions = features.flatMap((feature) => feature.actions ?? []);
  // Maps instead of objects, because node types come from other users: an object would also find "constructor".
  const nodeViews = new Map(features.flatMap((feature) => Object.entries(feature.nodeViews ?? {})));
  const settings = Map.groupBy(
    features.flatMap((feature) => Object.entries(feature.settings ?? {})),
    ([type]) => type,
  );
  // The views are cached because the far view asks for them at every frame. Nodes are immutable, so a cached view stays
  // valid.
  const views = new WeakMap<BoardNode, NodeView>();

  function findView(node: BoardNode): NodeView {
    for (const feature of features) {
      const view = feature.viewOf?.(node);
      if (view) return view;
    }
    // Unknown node types, for example of a newer release, are shown as cards with a name.
    return nodeViews.get(node.type) ?? cardView;
  }

  return {
    list: features,
    texts: ['canvas' as const, ...features.flatMap(({ texts = [] }) => texts)],
    tools,
    actions,
    followActions(listener: () => void): () => void {
      const stops = features.map((feature) => feature.followActions?.(listener));
      return () => stops.forEach((stop) => void stop?.());
    },
    toolOf: (id: string): BoardTool | undefined => tools.find((tool) => tool.id === id),
    viewOf(node: BoardNode): NodeView {
      const known = views.get(node);
      if (known) return known;
      const view = findView(node);
      views.set(node, view);
      return view;
    },
    settingsOf({ type }: BoardNode): ComponentType<SettingsProps>[] {
      return (settings.get(type) ?? []).map(([, Settings]) => Settings);
    },
  };
}
