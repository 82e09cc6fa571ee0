/** What the dock for new pictures holds. It keeps its words while the window is open, for all boards alike. */
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { BoardNode, PlainRecord } from '../../../shared/board/model.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { type CreateReference, type CreateSettings, createModelsOn, readCreateSettings } from '../tools/create.ts';

export interface GenerateDockState {
  isOpen: boolean;
  /** The tool whose panel is shown. */
  tool: string;
  settings: CreateSettings;
}

export const generateDock = createStore<GenerateDockState>(() => ({
  isOpen: false,
  tool: 'create',
  settings: readCreateSettings({}),
}));

/** The settings as they count on this board: not every board has every model. */
export function useSettingsOn(boardId: string | undefined): CreateSettings {
  const { settings } = useStore(generateDock);
  return boardId ? readCreateSettings(settings, createModelsOn(boardId)) : settings;
}

export function changeSettings(changes: Partial<CreateSettings>): void {
  const { settings } = generateDock.getState();
  generateDock.setState({ settings: readCreateSettings({ ...settings, ...changes }) });
}

/** With the words of an earlier picture, to be changed or sent as they are. */
export function rewordInDock(settings: PlainRecord): void {
  generateDock.setState({ isOpen: true, tool: 'create', settings: readCreateSettings(settings) });
}

export const toggleDock = () => generateDock.setState(({ isOpen }) => ({ isOpen: !isOpen }));
export const closeDock = () => generateDock.setState({ isOpen: false });

/** A node that image tools can start from: a stored picture, neither waiting nor moving. */
export function isImageToolSourceNode(node: BoardNode): boolean {
  const { assetId, isStill } = pictureOf(node);
  const mime = String(node.data.mimeType ?? 'image/');
  return (
    IMAGE_NODE_TYPES.has(node.type) && node.data.isGhost !== true && !isStill && !!assetId && mime.startsWith('image/')
  );
}

const IMAGE_NODE_TYPES = new Set(['mediaNode', 'referenceNode', 'sourceNode', 'renderNode']);

/** The one selected picture, as long as it isn't among the references. */
export function offeredPicture(selected: readonly BoardNode[], taken: readonly CreateReference[]): BoardNode | null {
  const [node] = selected;
  if (selected.length !== 1 || !node || !isImageToolSourceNode(node)) return null;
  const { assetId } = pictureOf(node);
  return taken.some((reference) => reference.assetId === assetId) ? null : node;
}

export function addReference(reference: CreateReference): void {
  const { references } = generateDock.getState().settings;
  const isTaken = references.some(({ assetId }) => assetId === reference.assetId);
  if (!isTaken) changeSettings({ references: [...references, reference] });
}
