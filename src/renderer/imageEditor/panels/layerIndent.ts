/** The indentation of the layers in a group, in pixels. */
export const LAYER_INDENT = 14;
