/** Results that a window has made itself. */
import { createSeamlessProSubmit, createSeamlessSubmit } from './seamlessSubmit.ts';
import { createTileManagerSubmit } from './tileManagerSubmit.ts';

export const handleTileManagerSubmit = createTileManagerSubmit();
export const handleSeamlessSubmit = createSeamlessSubmit();
export const handleSeamlessProSubmit = createSeamlessProSubmit();
