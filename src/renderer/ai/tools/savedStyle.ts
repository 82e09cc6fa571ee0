/** A copy of the selected style, because the catalog may change later. */
export type SavedStyle = { id: string; label: string; category: string; promptText: string };
