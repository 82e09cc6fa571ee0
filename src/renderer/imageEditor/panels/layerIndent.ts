/** How far the layers of a group are moved to the right, in pixels. */
export const LAYER_INDENT = 14;
