export function isDeck({ name }: File): boolean {
  return /\.pptx?$/i.test(name);
}

/** The older format can only be shown: its slides become pictures. */
export function isEditableDeck({ name }: File): boolean {
  return /\.pptx$/i.test(name);
}
