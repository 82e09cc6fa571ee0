/** The state of the dock, which is shared by all boards. Only the prompt and its references belong to a project. */

import { useEffect } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { BoardNode, PlainRecord } from '../../../shared/board/model.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { offerReplacedText } from '../kit/presets/offerReplacedText.ts';
import {
  type CreateReference,
  type CreateSettings,
  createModelsOn,
  readCreateSettings,
  usesReferences,
} from '../tools/create.ts';

export interface GenerateDockState {
  isOpen: boolean;
  /** True from the moment the user opens the dock or selects a tool until the prompt has received the focus. */
  wantsFocus: boolean;
  /** The id of the selected tool. */
  tool: string;
  settings: CreateSettings;
  /** The project that the prompt is for. Empty until a board is opened. */
  boardId: ProjectId;
  /** The prompts of the other projects. */
  drafts: Readonly<Record<ProjectId, Pick<CreateSettings, 'prompt' | 'references'>>>;
}

export const generateDock = createStore<GenerateDockState>(() => ({
  isOpen: false,
  wantsFocus: false,
  tool: 'create',
  settings: readCreateSettings({}),
  boardId: '',
  drafts: {},
}));

/** Shows the prompt of this project. Otherwise, the text for one client would be open on the board of the next one. */
export function openDraftOf(boardId: ProjectId): void {
  const { boardId: before, drafts, settings } = generateDock.getState();
  if (before === boardId) return;
  const { prompt, references } = drafts[boardId] ?? (before ? { prompt: '', references: [] } : settings);
  generateDock.setState({
    boardId,
    settings: { ...settings, prompt, references },
    drafts: { ...drafts, [before]: settings },
  });
}

/** Returns the settings for this board. Not every board supports every model. */
export function useSettingsOn(boardId: ProjectId): CreateSettings {
  const { settings } = useStore(generateDock);
  return readCreateSettings(withOwnReferences(settings, boardId), createModelsOn(boardId));
}

/** Returns whether the user has added references that this board doesn't support. */
export function useIgnoresReferences(boardId: ProjectId): boolean {
  const settings = withOwnReferences(useStore(generateDock).settings, boardId);
  return usesReferences(settings) && !usesReferences(readCreateSettings(settings, createModelsOn(boardId)));
}

/** Removes the references of other projects. Photos of one client must not get into the images for another. */
export function withOwnReferences(settings: CreateSettings, boardId: ProjectId | undefined): CreateSettings {
  return { ...settings, references: settings.references.filter((reference) => reference.boardId === boardId) };
}

export function changeSettings(changes: Partial<CreateSettings>): void {
  const { settings } = generateDock.getState();
  generateDock.setState({ settings: readCreateSettings({ ...settings, ...changes }) });
}

/**
 * Opens the dock with the prompt of an earlier picture on this board. The board can read all its references, even if
 * another user has created the picture, or if it was pasted from another project.
 */
export function reusePromptInDock(made: PlainRecord, boardId: ProjectId): void {
  const settings = readCreateSettings(made);
  const references = settings.references.map((reference) => ({ ...reference, boardId }));
  openDockWith({ ...settings, references });
}

/** Opens the dock with other settings. If the user has typed a prompt, they can restore it. */
export function openDockWith(settings: CreateSettings): void {
  const { settings: before, boardId } = generateDock.getState();
  generateDock.setState({ isOpen: true, wantsFocus: true, tool: 'create', settings });
  if (before.prompt !== settings.prompt)
    offerReplacedText(before.prompt, () => {
      // The user may have opened another project since, which has a prompt of its own.
      if (generateDock.getState().boardId === boardId) generateDock.setState({ settings: before });
      else generateDock.setState(({ drafts }) => ({ drafts: { ...drafts, [boardId]: before } }));
    });
}

/**
 * Opens the dock. If its prompt is already open, it only gets the focus: after a click on the board, users press the
 * shortcut and type the next prompt. If this closed the dock, the letters would act as shortcuts of the board. Most
 * other tools have no text field, so the shortcut closes them.
 */
export function openOrFocusDock(): void {
  const { isOpen, tool } = generateDock.getState();
  if (isOpen && tool !== 'create') closeDock();
  else generateDock.setState({ isOpen: true, wantsFocus: true });
}

export const closeDock = () => generateDock.setState({ isOpen: false });
export const selectDockTool = (tool: string) => generateDock.setState({ tool, wantsFocus: true });

/** Calls `focus` whenever the user has opened the dock, selected a tool or pressed the shortcut. */
export function useDockFocus(focus: () => void): void {
  const wantsFocus = useStore(generateDock, (dock) => dock.wantsFocus);
  useEffect(() => {
    // A menu that closes in the same render would otherwise move the focus back to the board.
    if (wantsFocus && claimDockFocus()) queueMicrotask(focus);
  });
}

/**
 * Returns true once after the user has opened the dock or selected a tool. A dock that is still open when another board
 * appears must not take the focus: the next shortcuts and pasted items would end up in its prompt.
 */
export function claimDockFocus(): boolean {
  const { wantsFocus } = generateDock.getState();
  if (wantsFocus) generateDock.setState({ wantsFocus: false });
  return wantsFocus;
}

/**
 * Returns true if AI tools can use the node as a source: it must show a stored picture, and must be neither a
 * placeholder nor the still of a video or 3D model.
 */
export function isImageToolSourceNode(node: BoardNode): boolean {
  const { assetId, isStill } = pictureOf(node);
  const mime = String(node.data.mimeType ?? 'image/');
  return (
    IMAGE_NODE_TYPES.has(node.type) && node.data.isGhost !== true && !isStill && !!assetId && mime.startsWith('image/')
  );
}

const IMAGE_NODE_TYPES = new Set(['mediaNode', 'referenceNode', 'sourceNode', 'renderNode', 'imageDocNode']);

/**
 * Returns true for documents of the image editor. AI tools can use their picture, but must not change it: the next save
 * in the editor would replace it.
 */
export const isImageDocument = ({ type }: BoardNode): boolean => type === 'imageDocNode';

/** An input of the open tool that another picture on the board can fill. */
export type DockSlot = 'end' | 'reference';

export interface DockInputs {
  open: readonly DockSlot[];
  start?: BoardNode;
  /** The ids of the pictures in the other inputs. */
  taken: readonly string[];
}

/** Returns the selected picture with the inputs that it can fill, or null if it can't fill any or is already used. */
export function quickGenerateSlotsForSelection(
  selected: readonly BoardNode[],
  { open, start, taken }: DockInputs,
): { asset: BoardNode; slots: readonly DockSlot[] } | null {
  const [asset] = selected;
  if (selected.length !== 1 || !asset || !isImageToolSourceNode(asset) || open.length === 0) return null;
  const { assetId } = pictureOf(asset);
  const isStart = start && (start.id === asset.id || pictureOf(start).assetId === assetId);
  return isStart || taken.includes(String(assetId)) ? null : { asset, slots: open };
}

export function addReference(reference: CreateReference): void {
  const { references } = withOwnReferences(generateDock.getState().settings, reference.boardId);
  const isTaken = references.some(({ assetId }) => assetId === reference.assetId);
  if (!isTaken) changeSettings({ references: [...references, reference] });
}
