import { useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { PlainRecord, Size } from '../../../../shared/board/model.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import type { ReadableAssets } from '../../../board/nodes/picture/readPicture.ts';
import { projectLabel } from '../../../project/access/ownerLabel.ts';
import { projects } from '../../../project/index.ts';
import { listProjects } from '../../../project/projectItems.ts';
import { addToast } from '../../../ui/index.ts';
import { placeUnseen, sizeOfAspect } from '../../board/places.ts';
import { startRun } from '../../run/runs.ts';
import { canGenerateOn } from '../../run/teamScope.ts';
import { type AiTool, aiToolOf } from '../../tools/registry.ts';
import { assetsOfBoard } from '../source/sourceAssets.ts';
import { sourceFailureText, sourceFor } from '../source/sourcePicture.ts';
import { type LoadedPicture, usePicture } from '../viewer/usePicture.ts';
import {
  changeToolState,
  showToolResult,
  type ToolState,
  useIsStarting,
  useToolState,
  whileStarting,
} from './toolState.ts';
import { boardForResult, finishBeforeClosing, type ResultBoard, useResultBoard } from './useResultBoard.ts';

/** The state and the actions of a tool page. */
export interface ToolSession extends ToolState {
  tool: AiTool;
  boardId: ProjectId | null;
  /** The boards to which results can be added. */
  boards: readonly { value: string; label: string }[];
  board: ResultBoard;
  /** Reads the source picture. */
  assets: ReadableAssets;
  /** The decoded source picture. */
  picture: LoadedPicture;
  isStarting: boolean;
  change: (changes: Partial<ToolState>) => void;
  /** Starts the tool and shows its progress. */
  run: (settings: RunSettings, options?: RunOptions) => Promise<void>;
  /** For tools that start their runs themselves. The button of the page is disabled until `start` has finished. */
  whileStarting: <Result>(start: () => Promise<Result>) => Promise<Result>;
}

interface RunOptions {
  /** The size of the result, if it differs from the source. */
  size?: Size;
  /**
   * The page keeps the user's settings instead of those of the run. Use it if a team has fewer options. Otherwise, the next
   * run for another project would have them, too.
   */
  keepsSettings?: boolean;
}

/** Pass a function if the settings contain pictures, such as a mask, which must be stored before the run. */
export type RunSettings = PlainRecord | ((run: PreparedRun) => Promise<PlainRecord>);

export interface PreparedRun {
  /** The id of the source in a place that the server can read. */
  assetId: string;
  /** Pass this to `storePicture`. */
  boardId: ProjectId | null;
}

export function useTool(id: string, params: Readonly<Record<string, string>> = {}): ToolSession {
  const tool = aiToolOf(id);
  if (!tool) throw new Error(`There is no tool "${id}".`);
  const { i18n } = useTranslation(['common', 'tools']);
  const state = useToolState(id);
  const { projects: folders } = useStore(projects.store);
  const items = listProjects(folders, { place: { kind: 'all' }, order: 'opened', language: i18n.language });
  const boards = items
    .filter(({ board }) => canGenerateOn(board.id) && (tool.isAllowedOn?.(board.id) ?? true))
    .map((item) => ({ value: item.board.id, label: projectLabel(item) }));
  const wanted = useWantedBoard(state.boardId ?? params.board, boards);
  const boardId = state.boardId === null && !tool.needsBoard ? null : wanted;
  const board = useOfferedBoard(boardId, boards);
  const { source } = state;
  const assets = assetsOfBoard(source?.boardId);
  const picture = usePicture(assets, source?.assetId ?? null);
  const isStarting = useIsStarting(id);

  async function start(wanted: RunSettings, { size, keepsSettings = false }: RunOptions): Promise<void> {
    const session = boardForResult(board);
    const target = session ? boardId : null;
    const assetId = source && (await sourceFor(source, target, id));
    const settings = typeof wanted === 'function' ? await wanted({ assetId: assetId ?? '', boardId: target }) : wanted;
    const nodeId = source?.boardId === target ? (source?.nodeId ?? null) : null;
    const natural = picture instanceof HTMLImageElement ? picture : null;
    const shape = size ?? (natural && { width: natural.naturalWidth, height: natural.naturalHeight });
    const jobId = await startRun({
      tool: id,
      settings,
      source: assetId ? { nodeId: nodeId ?? '', assetId } : null,
      assets: assetsOfBoard(assetId === source?.assetId ? source?.boardId : target),
      destination: session
        ? placeUnseen(session.board, nodeId, sizeOfAspect(shape ? `${shape.width}:${shape.height}` : '1:1'))
        : { kind: 'window' },
    });
    const next = keepsSettings ? state.settings : settings;
    if (jobId) showToolResult(id, state, { settings: next, shown: { kind: 'run', jobId, boardId: target, source } });
  }

  return {
    ...state,
    tool,
    boardId,
    boards,
    board,
    assets,
    picture,
    isStarting,
    change: (changes) => changeToolState(id, changes),
    async run(settings, options = {}) {
      try {
        await whileStarting(id, () => finishBeforeClosing(boardId, () => start(settings, options)));
      } catch (error) {
        console.warn('[ai] a run could not be started:', messageOf(error));
        addToast({ type: 'error', message: sourceFailureText(error) });
      }
    },
    whileStarting: (start) => whileStarting(id, () => finishBeforeClosing(boardId, start)),
  };
}

type Boards = ToolSession['boards'];

/**
 * Returns the project for the results. By default, that is the current one, or the one that was opened last. If it is
 * deleted or its tab is closed while the page is open, the results must not be added to another project.
 */
function useWantedBoard(chosen: ProjectId | undefined, boards: Boards): ProjectId | null {
  const shown = useRef<ProjectId | null>(null);
  const { currentBoardId, isComplete, isOffline } = useStore(projects.store);
  const current = boards.find(({ value }) => value === currentBoardId) ?? boards[0];
  const wanted = chosen ?? shown.current ?? current?.value ?? null;
  // Before that, the current project can be missing in the list.
  if (isComplete || isOffline) shown.current = wanted;
  return wanted;
}

/** Opens the board if results can still be added to it. */
function useOfferedBoard(boardId: ProjectId | null, boards: Boards): ResultBoard {
  const isListed = useStore(projects.store, ({ isComplete, isOffline }) => isComplete || isOffline);
  const isOffered = boards.some(({ value }) => value === boardId);
  const board = useResultBoard(isOffered ? boardId : null);
  return boardId && !isOffered ? { status: isListed ? 'failed' : 'opening', session: null } : board;
}
