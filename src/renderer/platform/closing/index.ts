/**
 * For screens with unsaved work: a board registers with `boardSessions.open`, anything else with
 * `windowClose.holdWork`. The window then saves it before it closes.
 */
import { createBoardSessionFreeze } from './boardSessionFreeze.ts';
import { createBoardSessionRegistry } from './boardSessionRegistry.ts';
import { createFreezer } from './heldWork.ts';
import { createWindowClose } from './windowClose.ts';

const freezer = createFreezer();

export const boardSessions = createBoardSessionRegistry(freezer);
export const boardSessionFreeze = createBoardSessionFreeze({ registry: boardSessions, freezer });
export const windowClose = createWindowClose({ registry: boardSessions, freezer, sessions: boardSessionFreeze });

export type { BoardSessionIdentity } from './boardSessionRegistry.ts';
export type { HeldWork } from './heldWork.ts';
