/** Returns text nodes, arranged in rows of fifty. */
export function textNodes(count: number) {
  return Array.from({ length: count }, (_, index) => ({
    id: `node_${index}`,
    type: 'textNode',
    position: { x: (index % 50) * 200, y: Math.floor(index / 50) * 120 },
    data: { textHtml: `<p>Oak panel ${index}</p>`, locked: false },
  }));
}
