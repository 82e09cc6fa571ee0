export function isDeck({ name }: File): boolean {
  return /\.pptx?$/i.test(name);
}

/** Files in the older PPT format can't be converted to editable objects, so their slides become images. */
export function isEditableDeck({ name }: File): boolean {
  return /\.pptx$/i.test(name);
}
