/** The size of a whole table compared to the text around it, stored in a prop of the table: "0.75". */
export const PAGE_TABLE_ZOOM_PROP = 'zoom';
export const PAGE_TABLE_ZOOMS = Object.freeze([1, 0.9, 0.75, 0.5] as const);

/** Returns 1 for tables without this prop, and for damaged values. */
export function pageTableZoomOf(value: unknown): number {
  const zoom = typeof value === 'string' && value ? Number(value) : 1;
  return PAGE_TABLE_ZOOMS.find((known) => known === zoom) ?? 1;
}

export function serializePageTableZoom(zoom: number): string {
  return zoom === 1 ? '' : String(zoom);
}
