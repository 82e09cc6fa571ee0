/**
 * What a feature adds to the canvas. The canvas itself knows no feature: `app` lists them, and `createCanvas` takes the
 * list. Everything here reaches the features through `canvas.features`.
 */
import type { ComponentType } from 'react';
import type { BoardNode, Point } from '../../shared/board/model.ts';
import type { TextNamespace } from '../locales/index.ts';
import type { BoardAction } from './actions/boardAction.ts';
import type { BoardCanvasCore } from './canvas/canvas.ts';
import type { SceneItem } from './canvas/scene.ts';
import { cardView } from './nodes/card/CardNode.tsx';
import type { NodeView } from './nodes/nodeView.ts';
import type { BoardTool } from './tools/boardTool.ts';

export interface SettingsProps {
  items: readonly SceneItem[];
}

export interface BoardFeature {
  id: string;
  /** Where the labels of its tools and actions are, besides "canvas". They are loaded before the board is shown. */
  texts?: readonly TextNamespace[];
  /** How a kind of node looks and reacts, by the `type` of its nodes. */
  nodeViews?: Readonly<Record<string, NodeView>>;
  /** Takes over single nodes of a kind that another feature draws, for example a picture that is still generated. */
  viewOf?: (node: BoardNode) => NodeView | null;
  /** Tools, in groups that share an entry of the rail (`tools/toolGroups.ts`). Their shortcuts work on the board. */
  tools?: readonly BoardTool[];
  /**
   * Entries of the menus, the keyboard and the toolbar of the selection. AI tools for selected nodes belong in the group
   * "ai", and ask for their settings with `askForSettings`.
   */
  actions?: readonly BoardAction[];
  /** What the toolbar offers while only nodes of this kind are selected. */
  settings?: Readonly<Record<string, ComponentType<SettingsProps>>>;
  /** Takes dropped or chosen files that it has another use for, and returns those that the board should add. */
  takeFiles?: (canvas: BoardCanvasCore, files: readonly File[], at: Point) => readonly File[];
  /** Floats over the board, or works for it without being seen. Stands inside the canvas context. */
  Overlay?: ComponentType;
  /** Stands beside the board while `sidePanel.ts` names it. */
  SidePanel?: ComponentType<{ canvas: BoardCanvasCore }>;
}

export function combineFeatures(features: readonly BoardFeature[]) {
  const tools = features.flatMap((feature) => feature.tools ?? []);
  const actions = features.flatMap((feature) => feature.actions ?? []);
  // Maps, because others write the types of nodes: an object would also find "constructor".
  const nodeViews = new Map(features.flatMap((feature) => Object.entries(feature.nodeViews ?? {})));
  const settings = Map.groupBy(
    features.flatMap((feature) => Object.entries(feature.settings ?? {})),
    ([type]) => type,
  );
  // Nodes never change in place, and every frame of a moving board asks for the views of all that are far.
  const views = new WeakMap<BoardNode, NodeView>();

  function findView(node: BoardNode): NodeView {
    for (const feature of features) {
      const view = feature.viewOf?.(node);
      if (view) return view;
    }
    // Kinds of later releases, and those that have no screen yet, are shown as named cards.
    return nodeViews.get(node.type) ?? cardView;
  }

  return {
    list: features,
    texts: ['canvas' as const, ...features.flatMap(({ texts = [] }) => texts)],
    tools,
    actions,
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
