/** The items in the hand, for places of this same window. Other windows get them with the drag itself. */
export const draggedIds: { current: readonly string[] } = { current: [] };
