/** Instructions for the server's vision model. */

export const ANALYSIS_MODEL = 'gemini-3.1-flash-image';

/**
 * The order matters as well as the number: `snapshotOf` cuts a longer answer at its end, so the
 * smallest items are lost first.
 */
const SHARED = [
  'List the surfaces and objects that a designer would change: at most 16, the largest first.',
  'Give each a short label, a point on it, a box, its surface, its material and its texture.',
  'Leave out what you are not sure of. A few certain items are better than many doubtful ones.',
];

/**
 * `normalizeItem` reads `target_phrase` and `boundary_phrase` by exactly these names, so they
 * can't be renamed here alone.
 */
export const ANALYSIS_OPTIONS = {
  analyzeInterior: {
    model: ANALYSIS_MODEL,
    promptLines: [...SHARED, 'Separate walls that meet in a corner, and a rug from the floor below it.'],
  },
  analyzeExterior: {
    model: ANALYSIS_MODEL,
    promptLines: [
      ...SHARED,
      'Separate parts of the facade by their material. Say for each in words which surface it is (target_phrase) and where it ends (boundary_phrase).',
    ],
  },
} as const;
