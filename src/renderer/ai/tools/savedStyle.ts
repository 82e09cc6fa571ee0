/** The style as it was when it was chosen: the catalog may change later. */
export type SavedStyle = { id: string; label: string; category: string; promptText: string };
