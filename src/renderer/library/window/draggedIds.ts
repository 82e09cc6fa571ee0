/** The ids of the dragged items, for drop targets in this window. Other windows read them from the drag data. */
export const draggedIds: { current: readonly string[] } = { current: [] };
