/** Channels for results that a window has produced itself. */
import { createCutOutSubmit } from './cutOutSubmit.ts';
import { createSeamlessProSubmit, createSeamlessSubmit } from './seamlessSubmit.ts';
import { createTileManagerSubmit } from './tileManagerSubmit.ts';

/**
 * The factories run once, when this module is first imported. The cut-out handler is created
 * without an argument and therefore works on localResultHost.
 */
export const handleCutOutResult = createCutOutSubmit();
export const handleTileManagerSubmit = createTileManagerSubmit();
export const handleSeamlessSubmit = createSeamlessSubmit();
export const handleSeamlessProSubmit = createSeamlessProSubmit();
