/** Paper colors of notes. They are the same in both themes. */
export const NOTE_COLORS = [
  '#f3dc8e',
  '#f0bfa3',
  '#e6b3b8',
  '#c3d6a9',
  '#a9cfd2',
  '#b5c3e4',
  '#cfc0e0',
  '#e7e1d6',
] as const;
