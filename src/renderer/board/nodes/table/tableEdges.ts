/** Returns the start of each row or column, and the end of the last one. */
export function edgesOf(sizes: readonly number[], length: number): number[] {
  const total = sizes.reduce((sum, size) => sum + size, 0);
  const edges = [0];
  for (const size of sizes) edges.push((edges.at(-1) ?? 0) + (size / total) * length);
  return edges;
}
